import { randomUUID } from 'node:crypto';
import { accountOf } from '../sessions';
import type { Store } from '../store';
import { type CloudWork, finishedRun, type Works } from './works';

/** A small picture of an umbrella. */
const cover = {
  base64: [
    'iVBORw0KGgoAAAANSUhEUgAAAHgAAACgAgMAAAC6Z0ADAAAADFBMVEUgKzZbbXnJTz3x5MjaPyyuAAAA90lEQVR42u2W',
    'MQ7CMAxFo3TLwj0ycQCkniIzV+lRMlY5BUdiYatk5FRAazvuUBBC+E9WX+z/a6VSnTOZTKbvypdSSm7iUjU0aJxxUUa3',
    'xz+a5fZns9z+ahbbF1QI75eYTw9LPKrWgvmKMnO/xlmz5uZra2ZOKDXXsac4a8lotg1Mg5Po+zCj6zfbhT3H+W24euOZ',
    'EdeXI40WcY1I8MwQ6Ht7PB7wYcR1s9uExCMJSGLzK1bVXQ0bNmz493Cv45OGJzdp06FTcQ9quANc1OxH+y/9uAAAbikl',
    'AKlySdXfYoCU0nneFK9sa00sX7Na2dZk3LxmtdrovgMdOtmAibtJIQAAAABJRU5ErkJggg==',
  ].join(''),
};

const novel = {
  '封面.png': cover,
  'README.md': '# 渡口伞匠\n\n镇上的伞匠收了一把不该修的伞。\n',
  '人物库/人物.md': '# 人物\n\n## 闻苇\n\n- 身份：伞匠\n- 目标：把那把伞还回去\n',
  '正文/第001章 旧伞.md': '# 第001章 旧伞\n\n雨停的时候，门口多了一把伞。闻苇没有打开它。\n',
  '正文/第002章 来客.md': '# 第002章 来客\n\n来人说，伞是他父亲的。可他父亲二十年前就没有过河。\n',
};

const drama = {
  '00-创作总表.md': '# 半夜来电\n\n## 项目信息\n\n- 类型：短剧剧本\n- 集数：2\n',
  '05-剧本/EP001.md': '# EP001\n\n【内 值班室 夜】\n\n电话响了三声。\n\n沈禾：喂？\n',
};

const DAY_MS = 86_400_000;

/** Two works such as an author has who began in the browser, the older first. */
function practiceWorks(owner: string): readonly CloudWork[] {
  const createdAt = new Date().toISOString();
  const conversation = { id: randomUUID(), name: '开篇', createdAt, updatedAt: createdAt };
  const run = finishedRun(randomUUID(), '先写两章试试', '前两章写好了，在「正文」里。');
  return [
    {
      id: randomUUID(),
      owner,
      name: '半夜来电',
      scene: 'short-drama',
      createdAt: new Date(Date.now() - DAY_MS).toISOString(),
      revision: { id: randomUUID(), files: drama },
      conversations: [],
      runs: [],
    },
    {
      id: randomUUID(),
      owner,
      name: '渡口伞匠',
      scene: 'novel',
      createdAt,
      revision: { id: randomUUID(), files: novel },
      conversations: [conversation],
      runs: [{ conversationId: conversation.id, run, events: [], points: 3 }],
    },
  ];
}

const SAMPLE_ACCOUNT = '样例作者';

/** Answers the name of an account that has them. What becomes of them there is its author's affair. */
export function openSampleAccount(store: Store, works: Works): string {
  if (store.state.accounts.every(({ name }) => name !== SAMPLE_ACCOUNT)) {
    practiceWorks(accountOf(store, SAMPLE_ACCOUNT).user.id).forEach(works.add);
    store.save();
  }
  return SAMPLE_ACCOUNT;
}
