import type { IconNode } from "lucide-react";
import type { SVGProps } from "react";

// The line icons in use. Taken one by one: the package's own index makes each build read 1,600 of them.
export { __iconNode as Captions } from "lucide-react/dist/esm/icons/captions";
export { __iconNode as Check } from "lucide-react/dist/esm/icons/check";
export { __iconNode as ChevronDown } from "lucide-react/dist/esm/icons/chevron-down";
export { __iconNode as ChevronLeft } from "lucide-react/dist/esm/icons/chevron-left";
export { __iconNode as ChevronRight } from "lucide-react/dist/esm/icons/chevron-right";
export { __iconNode as CircleHelp } from "lucide-react/dist/esm/icons/circle-question-mark";
export { __iconNode as Cog } from "lucide-react/dist/esm/icons/cog";
export { __iconNode as Copy } from "lucide-react/dist/esm/icons/copy";
export { __iconNode as Cpu } from "lucide-react/dist/esm/icons/cpu";
export { __iconNode as Download } from "lucide-react/dist/esm/icons/download";
export { __iconNode as ExternalLink } from "lucide-react/dist/esm/icons/external-link";
export { __iconNode as FileAudio } from "lucide-react/dist/esm/icons/file-audio";
export { __iconNode as FilePlus } from "lucide-react/dist/esm/icons/file-plus";
export { __iconNode as FlaskConical } from "lucide-react/dist/esm/icons/flask-conical";
export { __iconNode as FolderOpen } from "lucide-react/dist/esm/icons/folder-open";
export { __iconNode as Globe } from "lucide-react/dist/esm/icons/globe";
export { __iconNode as History } from "lucide-react/dist/esm/icons/history";
export { __iconNode as Info } from "lucide-react/dist/esm/icons/info";
export { __iconNode as Languages } from "lucide-react/dist/esm/icons/languages";
export { __iconNode as Lock } from "lucide-react/dist/esm/icons/lock";
export { __iconNode as Mic } from "lucide-react/dist/esm/icons/mic";
export { __iconNode as Minus } from "lucide-react/dist/esm/icons/minus";
export { __iconNode as Pause } from "lucide-react/dist/esm/icons/pause";
export { __iconNode as Play } from "lucide-react/dist/esm/icons/play";
export { __iconNode as Plus } from "lucide-react/dist/esm/icons/plus";
export { __iconNode as RefreshCw } from "lucide-react/dist/esm/icons/refresh-cw";
export { __iconNode as RotateCcw } from "lucide-react/dist/esm/icons/rotate-ccw";
export { __iconNode as Search } from "lucide-react/dist/esm/icons/search";
export { __iconNode as Sparkles } from "lucide-react/dist/esm/icons/sparkles";
export { __iconNode as Square } from "lucide-react/dist/esm/icons/square";
export { __iconNode as Star } from "lucide-react/dist/esm/icons/star";
export { __iconNode as Trash2 } from "lucide-react/dist/esm/icons/trash-2";
export { __iconNode as TriangleAlert } from "lucide-react/dist/esm/icons/triangle-alert";
export { __iconNode as Volume2 } from "lucide-react/dist/esm/icons/volume-2";
export { __iconNode as X } from "lucide-react/dist/esm/icons/x";

/** Speech, drawn as a text cursor between sound waves. */
export const Waveform: IconNode = [["path", { d: "M3 9v6M7.25 6.5v11M12 3v18M10 3h4M10 21h4M16.75 6.5v11M21 9v6", key: "waveform" }]];

/** The shapes of a line icon, on a field of 24 by 24. */
export type { IconNode };

type IconProps = { of: IconNode; size?: number; strokeWidth?: number } & Omit<SVGProps<SVGSVGElement>, "of">;

/**
 * A line icon in the text's colour: `<Icon of={Cog} size={16} />`.
 *
 * To make one translucent, give it an opacity, not a translucent colour: that shows where lines cross.
 */
export function Icon({ of: shapes, size = 24, strokeWidth = 2, ...rest }: IconProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden={!rest["aria-label"]}
      {...rest}
    >
      {/* The width stands on each shape: on a large screen WebKitGTK enlarges an inherited one twice. */}
      {shapes.map(([Shape, { key, ...attributes }]) => (
        <Shape key={key} strokeWidth={strokeWidth} {...attributes} />
      ))}
    </svg>
  );
}
