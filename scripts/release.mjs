// Pages for the programs that authors have installed, signed and put where the local service offers
// them: `npm run release -- 1.2.0`.
import { dirname, join } from 'node:path';
import { userDataFolder } from '../host/desktop/chromium/singleInstance.mjs';
import { ensurePackages } from './ensurePackages.mjs';
import { signingKey } from './releaseKeys.mjs';
import { runSource } from './source.mjs';

const root = dirname(import.meta.dirname);
const args = process.argv.slice(2);
const version = args.find((arg) => !arg.startsWith('--')) ?? '';
const directory = join(userDataFolder(args, process.env), 'service', 'desktop');

async function release() {
  if (!/^[a-z0-9][a-z0-9._-]{0,99}$/i.test(version))
    throw new Error('用法：npm run release -- 1.2.0');
  await ensurePackages(root);
  const { signRelease } = await runSource(root, 'scripts/signRelease.ts');
  await signRelease(root, directory, version, signingKey());
  console.log(`界面 ${version} 已签名，放在 ${directory}`);
}

await release().catch((error) => {
  console.error(error.message);
  process.exitCode = 1;
});
