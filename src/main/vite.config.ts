/** Joins the files of the main process: reading them one by one takes three times as long, and 25 MB more. */
import path from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import { isBuildInUse } from '../runtime/buildInUse.ts';

const root = path.join(import.meta.dirname, '../..');
const output = path.join(root, 'dist/main');

/** Files that name others by their own place go on to do so. */
const keepPlaces: Plugin = {
  name: 'keep-places',
  enforce: 'pre',
  transform: {
    filter: { id: { exclude: /^\0|node_modules/ }, code: 'import.meta.url' },
    handler: (code, id) => {
      const place = JSON.stringify(path.relative(output, id).replaceAll(path.sep, '/'));
      return code.replaceAll('import.meta.url', `new URL(${place}, import.meta.url).href`);
    },
  },
};

export default defineConfig({
  root: import.meta.dirname,
  plugins: [keepPlaces],
  ssr: { noExternal: true, external: ['@lydell/node-pty', 'sqlite-vec'] },
  build: {
    ssr: 'shell/main.ts',
    outDir: output,
    emptyOutDir: !isBuildInUse(root),
    target: 'esnext',
    rolldownOptions: {
      output: {
        chunkFileNames: '[name]-[hash].js', // a running app finds its own beside those of a newer build
        // A start reads two files: what the window needs, then all services. main.ts is in neither, as it waits for the
        // services, and what shares a file with it would wait for its end.
        codeSplitting: {
          groups: [
            { name: 'window', tags: ['$initial'], test: (id) => !id.endsWith('/shell/main.ts'), priority: 1 },
            { name: 'services', test: /\/shell\/boot\.ts$/ },
          ],
        },
      },
    },
  },
});
