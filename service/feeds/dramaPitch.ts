/** Calls for scripts as the maker publishes them, for whoever tests the pages that show them. */
export const practicePitches = [
  {
    id: 1,
    platform: '青芦短剧',
    editor: '老桨',
    pay: '单集 300–800 元',
    preferences: '女性成长、都市悬疑，六十集以内',
    url: 'https://example.com/pitch/1',
  },
  {
    id: 2,
    platform: '长桥影视',
    editor: '苏荇',
    pay: '保底加分成',
    preferences: '古装权谋、家庭反转，先看前十集',
    url: 'https://example.com/pitch/2',
  },
];
