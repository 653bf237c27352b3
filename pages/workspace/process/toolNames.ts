/** What the thread calls a tool, by the tool's own name. */
const TOOL_LABELS = {
  'inkloom-write-idea': '写创意',
  'inkloom-write-outline': '写大纲',
  'inkloom-write-setting': '写设定',
  'inkloom-write-body': '写正文',
  'inkloom-drama-bible': '短剧设定人物',
  'inkloom-drama-outline': '短剧大纲集纲',
  'inkloom-drama-script': '短剧正文',
  'inkloom-drama-review': '短剧审稿',
  exec: '执行操作',
  exec_command: '执行操作',
  apply_patch: '修改文件',
  web_search: '搜索资料',
  web_fetch: '读取网页',
  image_generate: '生成图片',
  detect: '检测文本',
  jev: '检测文本',
  ask_user: '向你提问',
  inkloom_ask_user: '向你提问',
  inkloom_project_site_update: '更新项目档案',
  project_site_update: '更新项目档案',
  inkloom_goal_create: '建立目标',
  'goal.status': '记录目标状态',
  'goal.turn': '查看目标状态',
  'goal.round': '核对目标进度',
  spawn_subagent: '启动子任务',
  quenda_subagent_run: '执行子任务',
} as const;

const TOOL_NAMES = Object.keys(TOOL_LABELS);

/** The name without the server that offers the tool, where the thread knows it. */
export const knownToolName = (name: string): string =>
  TOOL_NAMES.find((known) => name === known || name.endsWith(`__${known}`)) ?? name;

export const toolLabel = (name: string): string | undefined =>
  (TOOL_LABELS as Readonly<Record<string, string>>)[name];

export const isShellTool = (name: string): boolean => name === 'exec' || name === 'exec_command';

export const isAskingTool = (name: string): boolean => name.endsWith('ask_user');
