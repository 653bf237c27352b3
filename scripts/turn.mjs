// One turn of the agent without a window, for developers: `npm run turn -- 目录 "写第一章的开头"`.
import { dirname } from 'node:path';
import { build } from './build.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { runSource } from './source.mjs';

const root = dirname(import.meta.dirname);
await ensurePackages(root);
await build(root, ['service']);
process.env.INKLOOM_DESKTOP_DEV = '1';
await runSource(root, 'scripts/turn.ts');
