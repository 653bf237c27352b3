import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';
import { APART } from './scripts/pageServer.mjs';

const page = (name: string) => fileURLToPath(new URL(`pages/${name}`, import.meta.url));

/**
 * Each function of these packages is given its own name at run time, for traces that nobody reads in
 * minified code.
 */
const withoutFunctionNames: Plugin = {
  name: 'without-function-names',
  apply: 'build',
  transform: {
    filter: { id: /@radix-ui/ },
    handler: (code) =>
      code.replace(
        /^var __name = .*$/m,
        'var __name = /* @__NO_SIDE_EFFECTS__ */ (target) => target;',
      ),
  },
};

export default defineConfig({
  root: 'pages',
  // The same build runs from a file, a server and a remote folder.
  base: './',
  publicDir: '../public',
  plugins: [react(), withoutFunctionNames],
  server: { host: '127.0.0.1', port: 5178, headers: APART },
  build: {
    outDir: '../dist',
    emptyOutDir: true,
    target: 'chrome140',
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 1500,
    modulePreload: {
      // Every browser of that age loads modules ahead by itself.
      polyfill: false,
      // The pages lie on this disk: a list of what each later part needs costs more than it saves.
      resolveDependencies: (_file, needed, { hostType }) => (hostType === 'html' ? needed : []),
    },
    rolldownOptions: { input: [page('index.html'), page('pet.html')] },
  },
});
