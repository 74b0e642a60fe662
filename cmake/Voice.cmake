# What single sources of the voice engine need.

# The only one that includes the audio processing library, which has classes named like ours.
set(coding ${PROJECT_SOURCE_DIR}/src/media/engine/coding)
set_source_files_properties(${PROJECT_SOURCE_DIR}/src/media/engine/processing/AudioProcessor.cpp
    PROPERTIES SKIP_PRECOMPILE_HEADERS ON
               COMPILE_OPTIONS "-isystem;/usr/include/webrtc_audio_processing"
               COMPILE_DEFINITIONS "WEBRTC_POSIX;WEBRTC_AUDIO_PROCESSING_ONLY_BUILD")

# G.729 stands on a library under the GPL, version 3 or later; so would whatever links it.
option(ORVANE_G729 "Build the G.729 codec, which makes the result subject to the GPL" OFF)
if(ORVANE_G729)
    set_source_files_properties(${coding}/CodecTable.cpp PROPERTIES COMPILE_DEFINITIONS ORVANE_G729)
    target_link_libraries(media_engine PRIVATE bcg729)
else()
    set_source_files_properties(${coding}/AudioCoderG729.cpp ${coding}/CodecLibG729.cpp
                                PROPERTIES HEADER_FILE_ONLY ON)
endif()
