import { join } from 'node:path';
import { isRecord, textOf } from '../../shared/jsonValues';
import type {
  ModelGatewayInput,
  ModelGatewayMode,
  ModelGatewayStatus,
} from '../../shared/records/modelGateway';
import { desktop } from '../desktop/port';
import { fileExists } from '../disk/existence';
import { readSecureFile, removeSecureFile, writeSecureFile } from '../disk/secureFile';
import { isDev } from '../paths';
import { normalizeApiKey, normalizeBaseUrl, normalizeModel } from './gatewayRules';

const MODEL_GATEWAY_STORAGE_FILE = 'model-gateway.json';

interface StoredGateway {
  readonly mode: ModelGatewayMode;
  readonly baseUrl?: string;
  readonly model?: string;
  readonly apiKey?: string;
  readonly updatedAt?: string;
}

/** Where the model requests of a turn go. */
export type ModelGatewayConfig =
  | { readonly mode: 'managed' }
  | {
      readonly mode: 'custom';
      readonly baseUrl: string;
      readonly model: string;
      readonly apiKey: string;
    };

const canEncrypt = () => desktop.safeStorage.isEncryptionAvailable();

export async function readStoredGateway(): Promise<StoredGateway> {
  const path = join(desktop.app.getPath('userData'), MODEL_GATEWAY_STORAGE_FILE);
  if (!canEncrypt() && (await fileExists(path))) {
    throw new Error('系统安全存储不可用，无法读取自定义网关配置。');
  }
  try {
    const text = await readSecureFile(MODEL_GATEWAY_STORAGE_FILE);
    const record: unknown = text === undefined ? {} : JSON.parse(text);
    if (!isRecord(record)) throw new TypeError('The settings are no record.');
    const updatedAt = textOf(record.updatedAt);
    // Settings of an endpoint that is switched off are not taken up again.
    if (record.mode !== 'custom') return { mode: 'managed', updatedAt };
    const [baseUrl, model, apiKey] = [record.baseUrl, record.model, record.apiKey].map(textOf);
    return { mode: 'custom', baseUrl, model, apiKey, updatedAt };
  } catch {
    throw new Error('自定义网关配置已损坏，请清除后重新填写。');
  }
}

async function store(settings: Omit<StoredGateway, 'updatedAt'>): Promise<ModelGatewayStatus> {
  if (!canEncrypt()) throw new Error('系统安全存储不可用，暂时无法保存自定义网关 API Key。');
  const record = { ...settings, updatedAt: new Date().toISOString() };
  await writeSecureFile(MODEL_GATEWAY_STORAGE_FILE, JSON.stringify(record));
  return toStatus(record);
}

const toStatus = ({
  mode,
  baseUrl = '',
  model = '',
  apiKey,
  updatedAt,
}: StoredGateway): ModelGatewayStatus => ({
  mode,
  baseUrl,
  model,
  hasApiKey: Boolean(apiKey),
  ...(updatedAt && { updatedAt }),
});

export const getModelGatewayConfig = async (): Promise<ModelGatewayStatus> =>
  toStatus(await readStoredGateway());

export async function saveModelGatewayConfig(
  input: ModelGatewayInput,
): Promise<ModelGatewayStatus> {
  const stored = await readStoredGateway();
  if (input.mode !== 'custom') return store({ ...stored, mode: 'managed' });
  const apiKey = normalizeApiKey(input.apiKey, !stored.apiKey) || stored.apiKey;
  const baseUrl = normalizeBaseUrl(input.baseUrl, isDev);
  return store({ mode: 'custom', baseUrl, model: normalizeModel(input.model), apiKey });
}

export async function clearModelGatewayConfig(): Promise<ModelGatewayStatus> {
  await removeSecureFile(MODEL_GATEWAY_STORAGE_FILE);
  return toStatus({ mode: 'managed' });
}

/** Read anew for every turn, and checked again: what was allowed when it was saved may not be now. */
export async function resolveModelGatewayConfig(): Promise<ModelGatewayConfig> {
  const { mode, baseUrl = '', model = '', apiKey = '' } = await readStoredGateway();
  if (mode !== 'custom') return { mode: 'managed' };
  return {
    mode,
    baseUrl: normalizeBaseUrl(baseUrl, isDev),
    model: normalizeModel(model),
    apiKey: normalizeApiKey(apiKey, true),
  };
}
