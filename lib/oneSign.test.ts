import { expect, test } from 'vitest';
import { listIn, readNotes } from '../host/projects/archive/listed';
import { joinTexts } from '../shared/joinTexts';
import { buildDomain } from './archive/skeleton';
import { thingsIn } from './archive/told';
import { dramaEpisodeIds, parseReviewVerdict } from './script';

test.each([' ', '\n', '章', '0', '\r', '」', '（章', '\n# 纸人村的规则'])(
  'a stranger’s document of nothing but %j holds up nobody',
  async (sign) => {
    const long = sign.repeat(50_000 / sign.length);
    const text = `# 第一卷 甲${long}（${long}乙\n\n姓名：林${long}乙\n- 甲${long}乙\n`;
    const start = process.cpuUsage();
    for (const [scene, path] of [
      ['novel', '大纲/第一卷.md'],
      ['novel', '设定/世界.md'],
      ['short-drama', '人物.md'],
    ] as const) {
      const documents = {
        paths: [path],
        read: async (asked: string) => (asked === path ? text : ''),
      };
      thingsIn((await buildDomain({ name: '雾渡', scene }, documents)).archive);
      await listIn(await readNotes(documents, scene === 'short-drama'), []);
    }
    dramaEpisodeIds(text);
    parseReviewVerdict(text);
    joinTexts(text, `${text}雾散。`, `灯亮。${text}`);
    // Far less than a second of a processor, and not minutes as when each sign was read with all behind it.
    expect(process.cpuUsage(start).user).toBeLessThan(5_000_000);
  },
);
