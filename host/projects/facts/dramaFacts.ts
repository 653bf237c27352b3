import { join } from 'node:path';
import { dramaEpisodeId, parseReviewVerdict } from '../../../lib/script';
import {
  beijingDateFromDayNumber,
  beijingDateOf,
  beijingDayNumber,
  countStreaks,
  developmentDays,
} from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import {
  DRAMA_ROLE_ORDER,
  type DramaRole,
  isDramaTextPath,
  resolveDramaRoles,
  toDramaRolePaths,
} from '../../../shared/dramaRoles';
import type { DramaFacts, OverviewStage, ProjectFacts } from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import { scanProjectFiles } from '../domain/projectScan';
import { readDramaRoleConfig } from '../domain/skeleton';
import {
  countShotRows,
  countStorylineEvents,
  countTextWords,
  estimateDialogueChars,
} from './dramaTexts';
import { FACTS_SCHEMA_VERSION } from './factsRecord';
import { MAX_READ_CONCURRENCY, readTextFile } from './folderScan';

/** What a complete delivery holds: notes, pitch, characters, line statistics, self-check. */
const DELIVERY_TOTAL = 5;
const HEATMAP_DAYS = 28;
const RECENT_FILES = 5;
const SKIPPED_FOLDERS = /^(?:\.inkloom|node_modules|generated-images)\//;

const PAGE_OF_ROLE: Partial<Record<DramaRole, string>> = {
  beats: 'episodes',
  characters: 'characters',
  market: 'settings',
  benchmark: 'settings',
  story: 'settings',
  scenes: 'settings',
};

interface DramaFile {
  readonly path: string;
  readonly name: string;
  readonly role: DramaRole;
  readonly episodeId: string | null;
  readonly modifiedAt: number;
  readonly text: string;
  readonly words: number;
}

async function readDramaFile(
  project: ProjectRecord,
  role: DramaRole,
  { path, name }: { readonly path: string; readonly name: string },
  modifiedAt: number,
): Promise<DramaFile> {
  // Source material is there for reference: it is never read and never counted.
  const text =
    role === 'source' ? '' : ((await readTextFile(join(project.folderPath, path))) ?? '');
  return {
    path,
    name,
    role,
    episodeId: dramaEpisodeId(name),
    modifiedAt,
    text,
    words: countTextWords(text),
  };
}

const sumOf = (files: readonly DramaFile[], count: (file: DramaFile) => number): number =>
  files.reduce((sum, file) => sum + count(file), 0);

const episodesOf = (files: readonly DramaFile[]): number =>
  new Set(files.flatMap(({ episodeId }) => episodeId ?? [])).size;

/** A short drama in numbers. Its files are known by their roles, not by fixed places. */
export async function computeDramaFacts(
  project: ProjectRecord,
  now = new Date(),
): Promise<ProjectFacts> {
  const today = beijingDateOf(now);
  const [scanned, config] = await Promise.all([
    scanProjectFiles(project.folderPath),
    readDramaRoleConfig(project.folderPath),
  ]);
  const considered = scanned.filter(
    ({ relPath }) => isDramaTextPath(relPath) && !SKIPPED_FOLDERS.test(relPath),
  );
  const times = new Map(considered.map(({ relPath, mtimeMs }) => [relPath, mtimeMs]));
  const groups = resolveDramaRoles(
    considered.map(({ relPath }) => ({ path: relPath })),
    config,
  );
  const entries = DRAMA_ROLE_ORDER.flatMap((role) =>
    groups[role].map((entry) => ({ role, entry })),
  );
  const files = await mapWithConcurrency(entries, MAX_READ_CONCURRENCY, ({ role, entry }) =>
    readDramaFile(project, role, entry, times.get(entry.path) ?? 0),
  );
  const of = (...roles: readonly DramaRole[]) => files.filter(({ role }) => roles.includes(role));

  const drama: DramaFacts = {
    episodes: episodesOf(of('script', 'shots', 'review', 'beats')),
    scripted: episodesOf(of('script')),
    shots: sumOf(of('shots'), ({ text }) => countShotRows(text)),
    reviewed: of('review').filter(({ text }) => parseReviewVerdict(text)).length,
    deliveryFiles: of('delivery').length,
    deliveryTotal: config?.delivery ? undefined : DELIVERY_TOTAL,
    dialogueChars: sumOf(of('script'), ({ text }) => estimateDialogueChars(text)),
    roles: toDramaRolePaths(groups, config),
  };

  const written = files
    .filter(({ role }) => role !== 'source')
    .sort((a, b) => a.modifiedAt - b.modifiedAt);
  const latest = written.slice(-RECENT_FILES);
  const wordsByDate = new Map<string, number>();
  for (const { modifiedAt, words } of written) {
    const date = beijingDateOf(modifiedAt);
    wordsByDate.set(date, (wordsByDate.get(date) ?? 0) + words);
  }
  const activeDates = [...wordsByDate.keys()];
  const streaks = countStreaks(activeDates);
  const total = sumOf(of('script'), ({ words }) => words);
  const writtenToday = of('script').filter(({ modifiedAt }) => beijingDateOf(modifiedAt) === today);

  return {
    schemaVersion: FACTS_SCHEMA_VERSION,
    template: 'short-drama',
    generatedAt: now.toISOString(),
    startedAt: project.createdAt,
    runs: { count: 0 },
    words: { total, today: sumOf(writtenToday, ({ words }) => words), all: total },
    chapters: { count: drama.episodes },
    days: {
      active: activeDates.length,
      // Here a streak lives only as long as today is part of it.
      streak: wordsByDate.has(today)
        ? countStreaks(activeDates.filter((date) => date <= today)).current
        : 0,
      longestStreak: streaks.longest,
    },
    heatmap: Array.from({ length: HEATMAP_DAYS }, (_, index) => {
      const date = beijingDateFromDayNumber(beijingDayNumber(today) - HEATMAP_DAYS + 1 + index);
      return { date, words: wordsByDate.get(date) ?? 0, settingsOnly: false, runs: 0 };
    }),
    hourBuckets: Array.from({ length: 24 }, (_, hour) => ({ hour, runs: 0 })),
    today: { runs: 0, idleRuns: 0, models: [] },
    recentRuns: [],
    milestones: [],
    stages: buildStages(files, drama),
    todos: [],
    files: { total: considered.length, counted: considered.length, truncated: false },
    developmentDays: { days: developmentDays(project.createdAt, today), alternates: [] },
    changes: [...latest].reverse().map(({ path, role, modifiedAt }) => ({
      kind: 'ai',
      text: `更新了 ${path}`,
      at: new Date(modifiedAt).toISOString(),
      targetPage: PAGE_OF_ROLE[role] ?? 'script',
    })),
    recentOutputs: latest.map(({ path, modifiedAt }) => `${path} | ${beijingDateOf(modifiedAt)}`),
    gaps: [],
    drama,
  };
}

function buildStages(files: readonly DramaFile[], drama: DramaFacts): OverviewStage[] {
  const of = (...roles: readonly DramaRole[]) => files.filter(({ role }) => roles.includes(role));
  const settings = of('story', 'scenes').length;
  const characters = of('characters').length;
  const beats = of('beats');
  const storylines = beats.filter(({ name }) => name.includes('脉络'));
  const events = sumOf(storylines, ({ text }) => countStorylineEvents(text));
  const scripts = of('script').length;
  const scriptParts = [
    drama.scripted > 0 ? `${drama.scripted} 集` : scripts > 0 ? `${scripts} 份` : '',
    drama.shots > 0 ? `${drama.shots} 镜` : '',
  ].filter(Boolean);
  const delivered =
    drama.deliveryTotal === undefined
      ? `${drama.deliveryFiles}`
      : `${drama.deliveryFiles}/${drama.deliveryTotal}`;
  return [
    {
      id: 'settings',
      label: '设定',
      hint: '故事核与场景视觉',
      started: settings > 0,
      statusText: `${settings} 份`,
      targetPage: 'settings',
    },
    {
      id: 'characters',
      label: '人物库',
      hint: '主要角色一人一档',
      started: characters > 0,
      statusText: `${characters} 份`,
      targetPage: 'characters',
    },
    {
      id: 'storyline',
      label: '故事脉络',
      hint: '关键事件串联全剧，跨集节点搭粗纲',
      started: storylines.length > 0 && events >= 3,
      statusText: `${events} 个事件`,
      targetPage: 'episodes',
    },
    {
      id: 'episodes',
      label: '分集',
      hint: '逐集冲突、转折、卡点与预算',
      started: beats.length > 0,
      statusText: `${beats.length} 份`,
      targetPage: 'episodes',
    },
    {
      id: 'script',
      label: '剧本',
      hint: '逐集剧本与镜头意图',
      started: scriptParts.length > 0,
      statusText: scriptParts.join(' · ') || '未开始',
      targetPage: 'script',
    },
    {
      id: 'review',
      label: '审稿交付',
      hint: '审稿结论、红线与交付清单',
      started: drama.reviewed > 0 || drama.deliveryFiles > 0,
      statusText: `审 ${drama.reviewed} · 交 ${delivered}`,
      targetPage: 'script',
    },
  ];
}
