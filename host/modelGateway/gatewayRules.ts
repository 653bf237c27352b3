import { parseAddress, withoutTrailingSlashes } from '../../shared/addresses';

const MAX_MODEL_LENGTH = 256;
const MAX_KEY_LENGTH = 8192;

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** The root address of an endpoint, in the one form in which it is kept. */
export function normalizeBaseUrl(value: string, isDev: boolean): string {
  const text = value.trim();
  if (!text) throw new Error('请填写自定义网关地址。');
  const address = parseAddress(text);
  if (!address) throw new Error('自定义网关地址格式不正确。');
  const { protocol, hostname, username, password, search, hash, origin, pathname } = address;
  if (username || password) throw new Error('自定义网关地址不能包含用户名或密码。');
  if (search || hash) throw new Error('自定义网关地址不能包含查询参数或锚点。');
  const isLocal = isDev && protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname);
  if (protocol !== 'https:' && !isLocal) {
    throw new Error(
      isDev
        ? '自定义网关必须使用 HTTPS；开发环境仅允许 localhost 使用 HTTP。'
        : '自定义网关必须使用 HTTPS。',
    );
  }
  const path = withoutTrailingSlashes(pathname);
  if (/\/chat\/completions$/i.test(path)) {
    throw new Error('请填写 API 根地址，不要包含 /chat/completions。');
  }
  return origin + path;
}

export function normalizeModel(value: string): string {
  const model = value.trim();
  if (!model) throw new Error('请填写自定义网关模型。');
  if (model.length > MAX_MODEL_LENGTH || /[\r\n\0]/.test(model)) {
    throw new Error('自定义网关模型格式不正确。');
  }
  return model;
}

export function normalizeApiKey(value: string, isRequired: boolean): string {
  const key = value.trim();
  if (!key && isRequired) throw new Error('请填写自定义网关 API Key。');
  // Copied along with its 「密钥：」, it could not be sent.
  if (key.length > MAX_KEY_LENGTH || /[^ -~]/.test(key)) {
    throw new Error('自定义网关 API Key 格式不正确。');
  }
  return key;
}
