/**
 * The errors that the window has words for. Their classes belong to many subsystems, so they are told apart
 * by `name`; each class and each table of words is checked against this list.
 */
export type WindowErrorName =
  | 'ArtifactPreviewServiceError'
  | 'ChatAttachmentTooLargeError'
  | 'DesktopContractError'
  | 'DesktopNativeDialogError'
  | 'DesktopNativeResourcePickerError'
  | 'DesktopOpenCodeRuntimeError'
  | 'DesktopPrivateHarnessApplicationError'
  | 'InvalidProductResponseError'
  | 'LocalVoiceControllerError'
  | 'PreviewUnavailableError'
  | 'ProductContractError'
  | 'UntrustedIpcSenderError';

/** Those for which a chat has words of its own. */
export type ChatErrorName =
  | 'DesktopPrivateHarnessApplicationError'
  | 'OpenCodeHarnessError'
  | 'OpenCodeTransportError'
  | 'PrivateBootstrapContractError'
  | 'ProjectChatError'
  | 'QuotaAdmissionError'
  | 'QuotaUnavailableError';
