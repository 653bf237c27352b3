import { expect, test } from 'vitest';
import { agreesTo, isGoOn } from './goalCommand';

const NOTHING = { goOn: false, begin: false, end: false };

test.each([
  ['/goal', { goOn: true }],
  ['继续', { goOn: true }],
  ['好，继续写吧！', { goOn: true }],
  ['可以，那就繼續執行囉', { goOn: true }],
  ['开始执行', { begin: true }],
  ['可以，现在就开始吧。', { begin: true }],
  ['好，确认完成', { end: true }],
  ['好的，没问题。', { begin: true }],
  ['好喔，開始吧', { begin: true }],
  ['OK', { begin: true }],
  // Authors have more words for it than any list: the agent understands them.
  ['可以，开始吧，我去睡了', {}],
  ['充好了，继续写', {}],
  ['谢谢，我先睡了', {}],
  ['可以，我先看看', {}],
  ['可以，但第三章改一下', {}],
  ['开始执行之前先把大纲改了', {}],
  ['可以开始了吗？', {}],
  ['先不要继续', {}],
  ['不行', {}],
  ['还没写好', {}],
  ['嗯……', {}],
  ['对了', {}],
  ['。', {}],
  ['', {}],
])('%j says no more than %j', (message, meant) => {
  const heard = {
    goOn: isGoOn(message),
    begin: agreesTo.begin(message),
    end: agreesTo.end(message),
  };
  expect(heard).toEqual({ ...NOTHING, ...meant });
});
