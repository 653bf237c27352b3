import type { DramaRolePaths } from '../dramaRoles';

export interface HeatmapDay {
  readonly date: string;
  readonly words: number;
  /** Only settings were written on this day. */
  readonly settingsOnly: boolean;
  readonly runs: number;
}

export interface HourBucket {
  readonly hour: number;
  readonly runs: number;
}

export interface TodayOverview {
  readonly runs: number;
  readonly durationMs?: number;
  readonly wordsDelta?: number;
  readonly idleRuns: number;
  readonly models: readonly string[];
}

export interface RecentRun {
  readonly runId: string;
  readonly startedAt: string;
  readonly prompt: string;
  readonly failed: boolean;
  readonly changedFiles: number;
}

export interface OverviewStage {
  readonly id: string;
  readonly label: string;
  readonly hint: string;
  readonly started: boolean;
  readonly statusText: string;
  readonly targetPage: string;
}

export interface OverviewTodo {
  readonly id: string;
  readonly label: string;
  readonly note: string;
  readonly targetPage: string;
}

export interface OverviewPhase {
  readonly value: string;
  readonly stage?: string;
}

export interface OverviewCycle {
  readonly volume?: number;
  readonly chapter?: string;
  readonly nextChapter?: string;
}

export interface ReadinessItem {
  readonly group: string;
  readonly label: string;
  readonly done: boolean;
  readonly source: 'state';
}

export interface DevelopmentDaysAlternate {
  readonly source: string;
  readonly days: number;
}

export interface FactsMilestone {
  readonly id: string;
  readonly kind: 'chapters' | 'words' | 'volume';
  readonly label: string;
  readonly at: string;
}

export interface FactsChange {
  readonly kind: 'ai' | 'flow';
  readonly text: string;
  readonly at: string;
  readonly targetPage: string;
}

export interface DramaFacts {
  readonly episodes: number;
  readonly scripted: number;
  readonly shots: number;
  readonly reviewed: number;
  readonly deliveryFiles: number;
  /** Absent when the project names its own delivery files. */
  readonly deliveryTotal?: number;
  readonly dialogueChars: number;
  readonly roles: DramaRolePaths;
}

/** What every overview screen reads of a work: all of it counted by rule from local files. */
export interface ProjectFacts {
  readonly schemaVersion: number;
  readonly template: string;
  readonly generatedAt: string;
  readonly startedAt: string;
  readonly runs: { readonly count: number; readonly lastAt?: string };
  readonly words: { readonly total: number; readonly today: number; readonly all: number };
  readonly chapters: {
    readonly count: number;
    readonly target?: number;
    readonly wordTarget?: number;
  };
  readonly days: {
    readonly active: number;
    readonly streak: number;
    readonly longestStreak: number;
  };
  readonly lastActiveAt?: string;
  readonly daysSinceLastWrite?: number;
  readonly heatmap: readonly HeatmapDay[];
  readonly hourBuckets: readonly HourBucket[];
  readonly today: TodayOverview;
  readonly recentRuns: readonly RecentRun[];
  readonly milestones: readonly FactsMilestone[];
  readonly stages: readonly OverviewStage[];
  readonly todos: readonly OverviewTodo[];
  readonly phase?: OverviewPhase;
  readonly cycle?: OverviewCycle;
  readonly readiness?: readonly ReadinessItem[];
  readonly files: { readonly total: number; readonly counted: number; readonly truncated: boolean };
  readonly developmentDays: {
    readonly days: number;
    readonly alternates: readonly DevelopmentDaysAlternate[];
  };
  readonly changes: readonly FactsChange[];
  readonly recentOutputs?: readonly string[];
  readonly gaps: readonly {
    readonly id: string;
    readonly label: string;
    readonly missing: number;
  }[];
  readonly drama?: DramaFacts;
}

export type RecountScope = 'full' | 'incremental';

export interface RecountResult {
  readonly countedAt: string;
  readonly durationMs: number;
  readonly scope: RecountScope;
  readonly truncated: boolean;
}
