import { register } from 'node:module';

// What the host finds in a process that Electron has started from the source: `walk.mjs darwin FOLDER`.

const [node = '', , platform, userData] = process.argv;
Object.defineProperty(process, 'platform', { value: platform });
Object.defineProperty(process.versions, 'electron', { value: 'strict' });
Object.assign(process, { defaultApp: true, resourcesPath: process.cwd() });
process.argv = [node, process.cwd(), `--user-data-dir=${userData}`];
process.env.INKLOOM_DESKTOP_DEV = '1';

// Nobody outside is asked anything.
globalThis.fetch = async () => {
  throw new TypeError('fetch failed');
};

const asData = (code: string) => `data:text/javascript,${encodeURIComponent(code)}`;
const standIn = asData('export default globalThis.strictElectron;');
register(
  asData(`export const resolve = (name, from, next) =>
    name === 'electron' ? { url: ${JSON.stringify(standIn)}, shortCircuit: true } : next(name, from);`),
);
