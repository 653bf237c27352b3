// The program as authors install it, gathered without its source and wrapped into an installer:
// `npm run package`, for another machine with `-- win32 x64`.
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gather } from './gather.mjs';
import { ensurePackages } from './packages.mjs';
import { publicKeys } from './releaseKeys.mjs';
import { wrap } from './wrap.mjs';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const [platform = process.platform, arch = process.arch] = process.argv.slice(2);
const folder = join(root, 'out', 'package', `${platform}-${arch}`);
await ensurePackages(root);
await gather(root, folder, { target: [platform, arch], releaseKeys: publicKeys() });
console.log(`程序已收集到 ${folder}`);
await wrap(root, folder, [platform, arch]).then(
  () => console.log(`安装包在 ${join(folder, 'installer')}`),
  (error) => {
    console.error(`安装包没有做成，收集好的程序仍可使用：${error.message}`);
    process.exitCode = 1;
  },
);
