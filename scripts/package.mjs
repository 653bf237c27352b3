// Gathers the program as authors install it: `npm run package`, for another machine with
// `-- win32 x64`.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gather } from './gather.mjs';
import { ensurePackages } from './packages.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const [platform = process.platform, arch = process.arch] = process.argv.slice(2);
const folder = join(root, 'out', 'package', `${platform}-${arch}`);
await ensurePackages(root);
await gather(root, folder, [platform, arch]);
console.log(`已收集到 ${folder}`);
