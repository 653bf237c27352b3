import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { userDataFolder } from '../host/desktop/chromium/singleInstance.mjs';

/** @param {string} file */
function makeKey(file) {
  const { privateKey } = generateKeyPairSync('ed25519');
  const text = privateKey.export({ type: 'pkcs8', format: 'pem' });
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text, { mode: 0o600, flag: 'wx' });
  console.log(`已生成界面的签名密钥 ${file}，请妥善保管：程序只打开用它签名的界面。`);
}

/**
 * The keys of published pages lie outside the project. The first file signs, the others may hold
 * public keys alone: programs that know the next key too go on when the first one is changed.
 */
function keyFiles() {
  const named = process.env.INKLOOM_RELEASE_KEYS?.split(delimiter).filter(Boolean) ?? [];
  if (named.length > 0) return named;
  const own = join(userDataFolder([], process.env), 'release-key.pem');
  if (!existsSync(own)) makeKey(own);
  return [own];
}

/**
 * @param {string} file
 * @param {(text: Buffer) => import('node:crypto').KeyObject} read
 */
function readKey(file, read) {
  const key = read(readFileSync(file));
  if (key.asymmetricKeyType === 'ed25519') return key;
  throw new Error(`${file} 不是 Ed25519 密钥，程序不认它的签名。`);
}

export const signingKey = () => readKey(keyFiles()[0] ?? '', createPrivateKey);

/**
 * What a program has to know to open the pages that a key signs.
 * @param {import('node:crypto').KeyObject} publicKey
 */
export const publicText = (publicKey) =>
  publicKey.export({ type: 'spki', format: 'der' }).toString('base64');

export const publicKeys = () =>
  keyFiles().map((file) => publicText(readKey(file, createPublicKey)));
