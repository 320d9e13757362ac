// Written by gen_bindings from the program's descriptions of its commands, events and records.
import { nothing, result, typedEvent, invoke } from "./bridge";

export const commands = {
  changeDebugModeSetting: (enabled: boolean) => result<null>("change_debug_mode_setting", { enabled }),
  showMainWindowCommand: () => result<null>("show_main_window_command"),
  cancelOperation: () => nothing("cancel_operation"),
  getAppSettings: () => result<AppSettings>("get_app_settings"),
  initializeInputSimulator: () => result<null>("initialize_input_simulator"),
  initializeShortcuts: () => result<null>("initialize_shortcuts"),
  getRetiredModels: () => invoke<RetiredModel[]>("get_retired_models"),
  getWindowsMicrophonePermissionStatus: () =>
    invoke<WindowsMicrophonePermissionStatus>("get_windows_microphone_permission_status"),
  controlReader: (action: ReaderAction) => nothing("control_reader", { action }),
  getReaderStatus: () => invoke<ReaderStatus>("get_reader_status"),
  dismissOverlayNotice: () => nothing("dismiss_overlay_notice"),
};

export const events = {
  readerStatus: typedEvent<ReaderStatus>("reader-status"),
  streamPhaseEvent: typedEvent<StreamPhaseEvent>("stream-phase-event"),
  streamTextEvent: typedEvent<StreamTextEvent>("stream-text-event"),
};

export type AppSettings = {
  selected_model?: string;
  onboarding_completed?: boolean;
  overlay_position?: OverlayPosition;
  debug_mode?: boolean;
  post_process_enabled?: boolean;
  app_language?: string;
  theme?: Theme;
};

export type Notice = {
  code: NoticeCode;
  level: NoticeLevel;
  source: NoticeSource;
  /** What only the core knows, such as a model name or a raw error. */
  detail: string | null;
};

export type NoticeCode =
  | "TranscriptionFailed"
  | "PasteFailed"
  | "PasteBlockedElevated"
  | "NoMicrophone"
  | "MicrophoneSilent"
  | "MicPermissionDenied"
  | "RecordingFailed"
  | "ModelLoadFailed"
  | "NoModelSelected"
  | "PostProcessFailed"
  | "FileTranscriptionFailed"
  | "FilePostProcessFailed"
  | "NothingSelected"
  | "VoiceMissing"
  | "ReadingFailed";

export type NoticeLevel = "error" | "warning";

export type NoticeSource = "dictation" | "file" | "model" | "reading";

export type OverlayPosition = "top" | "bottom";

export type PermissionAccess = "allowed" | "denied" | "unknown";

export type ReaderAction = "toggle" | "previous" | "next" | "slower" | "faster" | "stop";

export type ReaderState = "stopped" | "loading" | "playing" | "paused";

export type ReaderStatus = {
  state: ReaderState;
  sentence: string;
  index: number;
  total: number;
  speed: number;
};

export type RetiredModel = {
  id: string;
  name: string;
  size_mb: number;
  replacement_repo: string;
};

/** Phase of the streaming overlay card, emitted to drive its UI state. */
export type StreamPhase = "listening" | "working";

/** Emitted to switch the streaming overlay to a working spinner. */
export type StreamPhaseEvent = {
  phase: StreamPhase;
  /** Present only when `phase` is `Working`. */
  kind?: StreamWorkKind | null;
};

/**
 * Live transcription snapshot emitted to the overlay during a streaming run.
 * `committed` is the append-only, flicker-free prefix; `tentative` is the
 * volatile suffix the model may still rewrite.
 */
export type StreamTextEvent = {
  committed: string;
  tentative: string;
};

/** Semantic kind of "working" phase, used to localize the spinner label. */
export type StreamWorkKind = "transcribing" | "polishing";

/**
 * UI appearance mode. `System` follows the OS `prefers-color-scheme`; `Light`
 * and `Dark` force one of the two palettes Tarvo already ships.
 */
export type Theme = "system" | "light" | "dark";

export type WindowsMicrophonePermissionStatus = {
  supported: boolean;
  overall_access: PermissionAccess;
  device_access: PermissionAccess;
  app_access: PermissionAccess;
  desktop_app_access: PermissionAccess;
};
