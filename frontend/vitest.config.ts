import { defineConfig } from "vitest/config";

// The tests are small: one thread runs them all before others would have started.
export default defineConfig({ test: { pool: "threads", isolate: false, fileParallelism: false, restoreMocks: true } });
