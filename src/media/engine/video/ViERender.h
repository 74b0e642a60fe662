#pragma once

namespace webrtc {
inline namespace engine {

class VideoEngine;

/// What a surface is: the number of an X11 window, or the id of a control that the application has
/// registered. `None` stands for a surface that shows nothing.
enum class SurfaceType { Window = 1, Control = 7, None = 8 };

/// Who is seen where. An id is that of a channel (what the peer sends) or of a capture device (our
/// own picture).
class ViERender {
public:
    static ViERender* GetInterface(VideoEngine* engine);

    /// Edges are parts of the surface, 0 to 1. Higher orders are drawn later, over the others.
    virtual int AddRenderer(int id, void* surface, SurfaceType type, unsigned zOrder, float left,
                            float top, float right, float bottom) = 0;
    virtual int ConfigureRender(int id, unsigned zOrder, float left, float top, float right,
                                float bottom) = 0;
    virtual int StartRender(int id) = 0;
    virtual int StopRender(int id) = 0;
    virtual int RemoveRenderer(int id) = 0;

protected:
    ~ViERender() = default;
};

}  // namespace engine
}  // namespace webrtc
