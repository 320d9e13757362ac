/** The line icons in use. Taken one by one: the package's own index makes each build read 1,600 of them. */
export type { LucideIcon } from "lucide-react";
export { default as ChevronLeft } from "lucide-react/dist/esm/icons/chevron-left";
export { default as ChevronRight } from "lucide-react/dist/esm/icons/chevron-right";
export { default as Cog } from "lucide-react/dist/esm/icons/cog";
export { default as Cpu } from "lucide-react/dist/esm/icons/cpu";
export { default as FlaskConical } from "lucide-react/dist/esm/icons/flask-conical";
export { default as History } from "lucide-react/dist/esm/icons/history";
export { default as Info } from "lucide-react/dist/esm/icons/info";
export { default as Minus } from "lucide-react/dist/esm/icons/minus";
export { default as Pause } from "lucide-react/dist/esm/icons/pause";
export { default as Play } from "lucide-react/dist/esm/icons/play";
export { default as Plus } from "lucide-react/dist/esm/icons/plus";
export { default as Sparkles } from "lucide-react/dist/esm/icons/sparkles";
export { default as Volume2 } from "lucide-react/dist/esm/icons/volume-2";
export { default as X } from "lucide-react/dist/esm/icons/x";
