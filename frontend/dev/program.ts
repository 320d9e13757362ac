/**
 * Stands in for the program when the pages run in a plain browser (`npm run dev`). It answers the calls they make, and in
 * the overlay it plays one state, which the address names with the settings to show it in:
 *
 *     http://localhost:1420/src/overlay/?state=streaming&theme=dark&position=top&language=ar
 */
import type { AppSettings, Notice, ReaderStatus } from "../src/bindings";

const address = new URLSearchParams(location.search);
const language = address.get("language");
const isOverlay = location.pathname.startsWith("/src/overlay");

const settings = {
  onboarding_completed: true,
  selected_model: "",
  app_language: language ?? "en",
  theme: address.get("theme") ?? "system",
  overlay_position: address.get("position") ?? "bottom",
  debug_mode: false,
  post_process_enabled: false,
} as AppSettings;

const reader: ReaderStatus = {
  state: "playing",
  sentence: "The lighthouse keeper wrote down the weather every evening, and on clear nights he added the names of the ships.",
  index: 2,
  total: 14,
  speed: 1.25,
};
const speeds = { slower: -0.25, faster: 0.25 } as Record<string, number>;
const steps = { previous: -1, next: 1 } as Record<string, number>;

const answers: Record<string, (args: any) => unknown> = {
  get_app_settings: () => settings,
  change_debug_mode_setting: ({ enabled }) => {
    settings.debug_mode = enabled;
    emit("settings-changed", { setting: "debug_mode", value: enabled });
    return null;
  },
  get_retired_models: () => [],
  get_windows_microphone_permission_status: () => ({ supported: true, overall_access: "allowed" }),
  get_reader_status: () => reader,
  control_reader: ({ action }) => {
    if (action === "stop") return emit("hide-overlay", null);
    if (action === "toggle") reader.state = reader.state === "paused" ? "playing" : "paused";
    reader.speed += speeds[action] ?? 0;
    reader.index += steps[action] ?? 0;
    emit("reader-status", reader);
  },
  cancel_operation: () => emit("hide-overlay", null),
  dismiss_overlay_notice: () => emit("hide-overlay", null),
};

function emit(event: string, payload: unknown) {
  setTimeout(() => window.sorvek.deliver?.(JSON.stringify([[event, payload]])));
}

Object.defineProperty(window, "sorvek", {
  value: { window: isOverlay ? "recording_overlay" : "main", platform: "windows", osType: "windows", arch: "x86_64" },
});
Object.defineProperty(window, "webkit", {
  value: {
    messageHandlers: {
      invoke: {
        postMessage: async ([name, args]: [string, string]) =>
          JSON.stringify({ value: answers[name]?.(JSON.parse(args)) ?? null }),
      },
      ready: { postMessage: () => isOverlay && play(address.get("state") ?? "recording") },
      log: { postMessage: () => {} },
    },
  },
});

// Also a language whose texts aren't there yet: its direction is.
if (language) void import("../src/i18n").then(({ default: i18n }) => i18n.changeLanguage(language));

function play(state: string) {
  const notice: Notice = { code: "MicrophoneSilent", level: "warning", source: "dictation", detail: null };
  if (state.endsWith("notice")) emit("overlay-notice", notice);
  emit("show-overlay", state);
  setTimeout(() => emit("recording-ready", null), 400);

  const words = `I wanted to tell you about the meeting this morning. We agreed to move the release by a week, so that the
    translations are ready and everybody has tried the new build on their own machine before it goes out.`.split(/\s+/);
  let tick = 0;
  setInterval(() => {
    tick++;
    emit("mic-level", Array.from({ length: 16 }, (_, band) => Math.abs(Math.sin(tick / 9 + band) * Math.sin(tick / 4 + band * 2))));
    const heard = Math.floor(tick / 8);
    if (state === "streaming" && tick > 40 && heard <= words.length)
      emit("stream-text-event", { committed: words.slice(0, heard - 3).join(" "), tentative: words.slice(heard - 3, heard).join(" ") });
  }, 33);
}
