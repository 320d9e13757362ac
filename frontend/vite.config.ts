import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { readFileSync } from "node:fs";
import { defineConfig, type Plugin } from "vite";

/** Pages normally ask the program for its version. This one is for when it can't answer. */
const [, version] = /project\(sorvek VERSION ([\d.]+)/.exec(readFileSync(new URL("../CMakeLists.txt", import.meta.url), "utf8"))!;

/** In a plain browser there is no program around the pages: `npm run dev` puts a stand-in there. */
const standIn: Plugin = {
  name: "program-stand-in",
  apply: "serve",
  transformIndexHtml: (_html, { path }) =>
    path.startsWith("/dev/")
      ? []
      : [{ tag: "script", attrs: { type: "module", src: "/dev/program.ts" }, injectTo: "head-prepend" }],
};

export default defineConfig({
  plugins: [react(), tailwindcss(), standIn],
  define: { "import.meta.env.PROGRAM_VERSION": JSON.stringify(version) },
  server: { port: 1420, strictPort: true, fs: { allow: [".."] } }, // The catalog of models is the program's own.
  build: {
    target: "safari18", // WebKitGTK's own age
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    rollupOptions: {
      input: { main: "index.html", overlay: "src/overlay/index.html" },
      output: { experimentalMinChunkSize: 20_000 }, // Otherwise each icon that two pages share is a request.
    },
  },
});
