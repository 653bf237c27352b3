import { verify } from 'node:crypto';
import { BRIDGE_CAPABILITIES, BRIDGE_VERSION } from '../../shared/bridgeVersion';
import { isRecord } from '../../shared/jsonValues';
import { type ReleaseManifest, splitManifest } from '../../shared/signedManifest';
import { trustedUiUrl } from '../pageAddresses';

/** A release of the pages whose maker is known. */
export interface Release {
  readonly version: string;
  /** The address of its first page. */
  readonly entry: string;
  /** The address below which all its files lie. */
  readonly directory: string;
  readonly publishedAt: number;
  /** The SHA-256 of each file, in lower-case hex. */
  readonly files: ReadonlyMap<string, string>;
  /** The manifest as it was published. */
  readonly text: string;
}

const isVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-z0-9][a-z0-9._-]{0,99}$/i.test(value);

const isCapability = (value: unknown): boolean =>
  (BRIDGE_CAPABILITIES as readonly unknown[]).includes(value);

/** The version and the first page of a release, if its pages and this host understand each other. */
export function validateUiManifest(
  value: unknown,
  base: string,
): Pick<Release, 'version' | 'entry'> {
  const manifest = isRecord(value) ? value : {};
  const { version, bridgeMin, bridgeMax, capabilities } = manifest;
  const isCompatible =
    isVersion(version) &&
    Number.isInteger(bridgeMin) &&
    Number.isInteger(bridgeMax) &&
    Number(bridgeMin) <= BRIDGE_VERSION &&
    Number(bridgeMax) >= BRIDGE_VERSION &&
    Array.isArray(capabilities) &&
    capabilities.every(isCapability);
  if (!isCompatible) throw new Error('网页版本与客户端不兼容');
  if (manifest.entry !== `releases/${version}/index.html`) throw new Error('网页发布入口无效');
  const entry = new URL(manifest.entry, base).href;
  if (!trustedUiUrl(entry, base)) throw new Error('网页发布入口不受信');
  return { version, entry };
}

function isSigned(text: string, keys: readonly string[]): boolean {
  const parts = splitManifest(text);
  if (!parts) return false;
  const [signed, signature] = [Buffer.from(parts.signed), Buffer.from(parts.signature, 'base64')];
  return keys.some((key) => {
    const publicKey = { key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' } as const;
    return verify(null, signed, publicKey, signature);
  });
}

/** What a program knows of the releases that it may open. */
export interface Expected {
  /** Where the maker publishes them. */
  readonly directory: string;
  /** The public keys of those who may sign them, each an SPKI in Base64. */
  readonly keys: readonly string[];
  /** Pages of another one would call what is not there, and take answers for what they are not. */
  readonly contract: string;
}

/** Reads a published manifest. Nothing of it is looked at before its signature has been. */
export function readRelease(text: string, expected: Expected): Release {
  if (!isSigned(text, expected.keys)) throw new Error('网页发布签名无效');
  const manifest: ReleaseManifest = JSON.parse(text);
  const { version, entry } = validateUiManifest(manifest, expected.directory);
  if (manifest.contract !== expected.contract) throw new Error('网页版本与客户端不兼容');
  return {
    version,
    entry,
    directory: new URL('.', entry).href,
    publishedAt: Date.parse(manifest.publishedAt),
    files: new Map(Object.entries(manifest.files)),
    text,
  };
}
