import { posix } from 'node:path';
import type { PackageFiles } from './packageContent';
import { safePackagePath } from './packageRules';

// Its parts are bounded, or a text full of brackets would keep the host busy for seconds.
const LINK = /\[[^[\]]*\]\(([^\s)]{1,2000})(?:\s[^)]{0,2000})?\)/g;
const SCHEME = /^[a-z][a-z\d+.-]*:/i;

function decode(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    throw new Error(`资源链接编码无效：${target}`);
  }
}

/** What a skill's text leads to and its package lacks. Links that leave the package are refused. */
export function missingResources(body: string, entry: string, files: PackageFiles): string[] {
  return [...body.matchAll(LINK)].flatMap(([, link = '']) => {
    const [target = ''] = link.split('#');
    if (!target || SCHEME.test(target)) return [];
    const path = decode(target);
    if (path.startsWith('/')) throw new Error(`资源链接不能使用绝对路径：${target}`);
    const resource = safePackagePath(posix.join(posix.dirname(entry), path));
    const isThere = files.some((file) => `${file.path}/`.startsWith(`${resource}/`));
    return isThere ? [] : [target];
  });
}
