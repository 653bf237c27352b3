// The program as authors install it, gathered without its source and wrapped into an installer:
// `npm run package`, for another machine with `-- win32 x64`.
import { dirname, join } from 'node:path';
import { findBrowser } from './desktopShell.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { gather } from './gather.mjs';
import { publicKeys } from './releaseKeys.mjs';
import { installedAddresses } from './serviceAddresses.mjs';
import { wrap } from './wrap.mjs';

const root = dirname(import.meta.dirname);
const [platform = process.platform, arch = process.arch] = process.argv.slice(2);
const folder = join(root, 'out', 'package', `${platform}-${arch}`);

try {
  await ensurePackages(root);
  const addresses = installedAddresses(process.env.INKLOOM_ACCOUNT_BASE_URL);
  if (!addresses) {
    console.warn(
      '这个程序没有账号服务，装好以后谁也不能登录：请用 INKLOOM_ACCOUNT_BASE_URL 指定服务的 https 地址。',
    );
  }
  await gather(root, folder, { target: [platform, arch], keys: publicKeys(), addresses });
  console.log(`程序已收集到 ${folder}`);
  if (platform === 'linux' && process.platform === 'linux') {
    const start = `INKLOOM_PACKAGED=1 INKLOOM_BROWSER=${findBrowser() ?? 'chromium'}`;
    console.log(`可以这样启动它：${start} node "${join(folder, 'app/out/host/index.mjs')}"`);
  }
  await wrap(root, folder, [platform, arch]);
  console.log(`安装包在 ${join(folder, 'installer')}`);
} catch (error) {
  console.error(`安装包没有做成：${/** @type {Error} */ (error).message}`);
  process.exitCode = 1;
}
