// Builds one part and ends. The process that asked for it may become the host, which would keep the
// tools for as long as its window is open.
import { parts } from './build.mjs';

const [root = '', name = '', stamp = ''] = process.argv.slice(2);
await parts[name]?.build(root, stamp);
// Some of the tools would keep it waiting.
process.exit();
