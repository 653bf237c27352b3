const labels: Readonly<Record<string, string>> = {
  fanqie: '番茄',
  qidian: '起点',
  qimao: '七猫',
  other: '其他',
};

/** Where a book appears, as authors call it; a platform that is not known here keeps its key. */
export const platformLabel = (platform: string): string =>
  Object.hasOwn(labels, platform) ? (labels[platform] ?? platform) : platform;
