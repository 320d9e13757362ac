declare module "lucide-react/dist/esm/icons/*" {
  export const __iconNode: import("lucide-react").IconNode;
}
