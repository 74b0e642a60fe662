#pragma once

namespace Orvane {
namespace CPM {

/// What a chat message holds.
enum MimeType : int {
    MimeType_TextPlain = 1,
    MimeType_TextXml = 2,
    MimeType_TextHtml = 3,
    MimeType_ImageJpeg = 4,
    MimeType_ImagePng = 5,
};

/// What the sender of a message asks to be told of.
enum DispositionNotificationType : int {
    DispositionNotificationType_PositiveDelivery = 1,
    DispositionNotificationType_NegativeDelivery = 2,
    DispositionNotificationType_Display = 3,
};

enum MessageDeliveryStatus : int {
    MessageDeliveryStatus_Delivered = 1,
    MessageDeliveryStatus_Failed = 2,
    MessageDeliveryStatus_Forbidden = 3,
    MessageDeliveryStatus_Error = 4,
};

enum MessageDisplayStatus : int {
    MessageDisplayStatus_Displayed = 1,
    MessageDisplayStatus_Forbidden = 2,
    MessageDisplayStatus_Error = 3,
};

}  // namespace CPM
}  // namespace Orvane
