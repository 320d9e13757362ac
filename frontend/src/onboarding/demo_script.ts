/** What happens on the demo's laptop, and when. */
import type { Lesson, Progress } from "./state";

type Moment = "reset" | "point" | "click" | "press" | "lift" | "release" | "land";

/** Milliseconds from the start. `still` is the moment that tells most to somebody who wants no motion. */
export const scripts: Record<Lesson, { moments: readonly [ms: number, Moment][]; ms: number; still: number }> = {
  hold: {
    moments: [[0, "reset"], [300, "point"], [1200, "click"], [2400, "press"], [4400, "release"], [5200, "land"]],
    ms: 7200,
    still: 3400,
  },
  tap: {
    moments: [[0, "reset"], [300, "point"], [1200, "click"], [2400, "press"], [2580, "lift"], [5400, "press"], [5580, "release"], [6180, "land"]],
    ms: 8180,
    still: 4000,
  },
};
export const stillMs = 5000;

export interface Scene {
  mode: Lesson;
  /** Which of the three instructions is being carried out. */
  phrase: 0 | 1 | 2;
  pointer: "rest" | "field" | "gone";
  clicks: number;
  isFocused: boolean;
  keysDown: boolean;
  pill: "hidden" | "rec" | "work";
  hasLanded: boolean;
}

export const firstScene = (mode: Lesson): Scene => ({
  mode,
  phrase: 0,
  pointer: "rest",
  clicks: 0,
  isFocused: false,
  keysDown: false,
  pill: "hidden",
  hasLanded: false,
});

export function play(scene: Scene, moment: Moment): Scene {
  switch (moment) {
    case "reset":
      return { ...firstScene(scene.mode), clicks: scene.clicks };
    case "point":
      return { ...scene, pointer: "field" };
    case "click":
      return { ...scene, pointer: "field", isFocused: true, clicks: scene.clicks + 1 };
    case "press":
      return { ...scene, keysDown: true, phrase: 1, pill: scene.pill === "hidden" ? "rec" : scene.pill, pointer: "gone" };
    case "lift":
      return { ...scene, keysDown: false };
    case "release":
      return { ...scene, keysDown: false, pill: "work", phrase: 2 };
    case "land":
      return { ...scene, pill: "hidden", hasLanded: true };
  }
}

/** The mode's most telling moment, without what led there. */
export function stillScene(mode: Lesson): Scene {
  const { moments, still } = scripts[mode];
  const scene = moments.filter(([ms]) => ms <= still).reduce((scene, [, moment]) => play(scene, moment), firstScene(mode));
  return { ...scene, clicks: 0, pointer: "field" };
}

// What is said

/** One sentence for each way of dictating. */
type Samples = Readonly<Record<Lesson, string>>;

const english: Samples = {
  hold: "Yes! Running ten minutes late, save me a seat.",
  tap: "Picnic in the park on Saturday, then dinner at Rosa's. Bring the blue blanket and the good speaker.",
};
export const samples: Readonly<Record<string, Samples>> = {
  es: {
    hold: "¿Podemos pasar la revisión de diseño de mañana a las tres?",
    tap: "Me gustaría tener un poco más de tiempo para terminar los bocetos.",
  },
  fr: {
    hold: "On peut décaler la revue de design de demain à quinze heures ?",
    tap: "J'aimerais avoir un peu plus de temps pour finir les maquettes.",
  },
  de: {
    hold: "Können wir die Designbesprechung morgen auf drei Uhr verschieben?",
    tap: "Ich hätte gern noch etwas Zeit, um die Entwürfe fertig zu machen.",
  },
  ja: { hold: "明日のデザインレビューを三時に変更できますか？", tap: "モックアップを仕上げる時間がもう少し欲しいです。" },
  ko: { hold: "내일 디자인 리뷰를 세 시로 옮길 수 있을까요?", tap: "시안을 마무리할 시간이 조금 더 필요해요." },
  pt: {
    hold: "Podemos passar a revisão de design de amanhã para as três?",
    tap: "Queria ter um pouco mais de tempo para terminar os esboços.",
  },
  ru: {
    hold: "Можем перенести завтрашнее обсуждение дизайна на три часа?",
    tap: "Хочу ещё немного времени, чтобы закончить макеты.",
  },
  it: {
    hold: "Possiamo spostare la revisione del design di domani alle tre?",
    tap: "Vorrei avere un po' più di tempo per finire i bozzetti.",
  },
  "zh-Hans": { hold: "明天的设计评审能改到三点吗？", tap: "我想多留点时间把样稿做完。" },
  "zh-Hant": { hold: "明天的設計審查可以改到三點嗎？", tap: "我想多留點時間把樣稿做完。" },
  "zh-HK": { hold: "聽日個設計檢討可唔可以改到三點？", tap: "我想有多啲時間整好啲樣稿。" },
};

/** In one of the user's languages, so that both ways together show two of them. */
export function sampleFor(mode: Lesson, { languages, script }: Pick<Progress, "languages" | "script">) {
  const chosen = languages[(mode === "hold" ? 0 : 1) % languages.length] ?? "en";
  const language = chosen === "zh" || chosen === "yue" ? script : chosen;
  const sample = samples[language];
  return sample ? { language, value: sample[mode] } : { language: "en", value: english[mode] };
}
