import type { CharacterVisuals } from '../characterGraph';
import { DOMAIN_VIEW_PAGE_IDS, type DomainView } from '../pageViews';
import type { ProjectBinding } from '../scenes';
import type { ProjectScene } from './project';

/** Where in the author's documents an entry was read. */
export interface ArchiveSource {
  readonly file: string;
  readonly heading: string;
}

/** Something of which the documents told when the archive last followed them. */
export interface Told {
  /** How the archive finds it: the name of a person, the title of a rule, the id of a volume or an act. */
  readonly key: string;
  /** What its author calls it, without the number that changes with each one that comes before it. */
  readonly name: string;
  /** What else the documents call a person. */
  readonly aliases?: readonly string[];
  /** How the archive called a person or a rule before. A run that began then may still do so. */
  readonly formerly?: readonly string[];
  /** None where the documents no longer tell of it, and the archive still does. */
  readonly source?: ArchiveSource;
  readonly within?: string;
  /** The title of the rule of which it is a part. */
  readonly below?: string;
  /** What tells it from others: the position of a person, the first words of a rule, the acts of a volume. */
  readonly trait?: string;
  /** All that they say of a person or a rule, each fact in a line of its own. */
  readonly facts?: string;
  /** How often notes name it besides: who is cut is not told of there. */
  readonly mentions?: number;
  /** A digest of each thing that they said of it: what the archive only repeats, it says as they do now. */
  readonly said?: Readonly<Record<string, string>>;
  /** What the archive had of it when the author's own look dropped it: it may come back. */
  readonly dropped?: Partial<ArchiveRole & WorldRule & PlotVolume & PlotAct>;
}

export type ToldThings = Readonly<Record<'roles' | 'rules' | 'volumes' | 'acts', readonly Told[]>>;

export interface DomainProfile {
  readonly name?: string;
  readonly oneLine?: string;
  readonly genre?: string;
  readonly storyLine?: string;
  readonly styleDna?: readonly string[];
  readonly tags?: readonly string[];
  readonly sources?: readonly ArchiveSource[];
}

/** Already in the manuscript, or only planned. */
export type CanonStatus = 'canon' | 'idea';

interface Described {
  readonly title: string;
  readonly note?: string;
  readonly detail?: string;
  readonly source?: ArchiveSource;
}

export type WorldSubrule = Described;

export interface WorldRule extends Described {
  readonly subrules?: readonly WorldSubrule[];
}

export interface WorldFaction {
  readonly key: string;
  readonly label?: string;
  readonly note?: string;
}

export interface Landmark {
  readonly name: string;
  readonly kind?: 'city' | 'shrine' | 'ruin' | 'site' | 'pin';
  readonly note?: string;
  readonly status?: CanonStatus;
}

export interface WorldRegion {
  readonly key: string;
  readonly name: string;
  readonly note?: string;
  /** The key of a faction of the map. */
  readonly faction?: string;
  readonly landmarks?: readonly Landmark[];
}

export interface RegionLink {
  readonly from: string;
  readonly to: string;
  readonly type?: string;
  readonly status?: CanonStatus;
}

/** "none" says that the work has no such thing; a missing state, that nobody has looked yet. */
export type Presence = 'has' | 'none';

export interface WorldMap {
  readonly state?: Presence;
  readonly summary?: string;
  readonly factions?: readonly WorldFaction[];
  readonly regions?: readonly WorldRegion[];
  readonly links?: readonly RegionLink[];
}

export interface WorldHistory {
  readonly state?: Presence;
  readonly timeline?: readonly { readonly at: string; readonly text: string }[];
}

export type RoleKind = 'lead' | 'support' | 'villain' | 'idea';

export interface RoleRelation {
  /** The name of the other person. */
  readonly target: string;
  readonly type?: string;
  readonly status?: CanonStatus;
}

/** One person of the work. */
export interface ArchiveRole {
  readonly name: string;
  readonly source?: ArchiveSource;
  readonly title?: string;
  readonly kind?: RoleKind;
  readonly status?: CanonStatus;
  readonly motivation?: string;
  readonly arc?: string;
  readonly relations?: readonly RoleRelation[];
  /** All that the documents say, as they are read: the archive keeps it only to know this one again. */
  readonly facts?: string;
  /** Other names that the documents give: a code name, or the real one. Kept as little as the facts. */
  readonly aliases?: readonly string[];
  /** The position stands in brackets, where it may be another name: whatever the agent says is surer. */
  readonly isNoted?: boolean;
}

export interface RoleFaction {
  readonly key: string;
  readonly label?: string;
  /** Names of people. */
  readonly members?: readonly string[];
}

export interface PlotAct {
  readonly id: string;
  readonly source?: ArchiveSource;
  readonly title?: string;
  readonly note?: string;
  readonly chapters?: readonly string[];
}

export interface PlotDoc {
  readonly title: string;
  readonly source?: ArchiveSource;
  readonly note?: string;
  readonly sections?: readonly { readonly title: string; readonly note?: string }[];
}

export interface PlotVolume {
  readonly id: string;
  readonly title?: string;
  readonly subtitle?: string;
  readonly goal?: string;
  readonly enemy?: string;
  readonly climax?: string;
  readonly foreshadows?: readonly string[];
  readonly acts?: readonly PlotAct[];
  readonly docs?: readonly PlotDoc[];
  /** The headings and lines of its documents, as they are read. The archive keeps those of which the agent makes acts. */
  readonly outline?: readonly PlotAct[];
}

export interface LineForeshadow {
  readonly id?: string;
  readonly title?: string;
  readonly inChapter?: string;
  readonly outChapter?: string;
  readonly overdue?: boolean;
}

export interface PlotLine {
  readonly id: string;
  readonly volumeId: string;
  readonly name: string;
  readonly kind?: 'main' | 'sub';
  readonly summary?: string;
  readonly fores?: readonly LineForeshadow[];
}

export interface PlotForeshadow {
  readonly id?: string;
  readonly title: string;
  readonly state?: 'overdue' | 'progress' | 'planned';
  readonly inChapter?: string;
  readonly outChapter?: string;
  readonly content?: string;
  readonly line?: string;
  readonly relatedSetting?: string;
  readonly advice?: string;
}

export type ChapterStatus = 'done' | 'writing';

export interface ChapterIndexEntry {
  /** Where others have the same number: the volume's folder and the number, or the name of the file. */
  readonly id?: string;
  /** 0 when the file name holds none. */
  readonly number: number;
  readonly title: string;
  readonly status?: ChapterStatus;
}

export interface CurrentChapter extends ChapterIndexEntry {
  readonly wordCount: number;
  /** The words that the chapter is to have, where a project says so. */
  readonly target?: number;
  readonly pending?: readonly { readonly label: string; readonly count?: number }[];
}

/** The structured picture of a work. Every part is there only when it has something to say. */
export interface ProjectArchive {
  readonly profile?: DomainProfile;
  readonly settings?: {
    readonly rules?: readonly WorldRule[];
    readonly map?: WorldMap;
    readonly history?: WorldHistory;
  };
  readonly characters?: {
    readonly roles?: readonly ArchiveRole[];
    readonly factions?: readonly RoleFaction[];
  } & Partial<CharacterVisuals>;
  readonly plot?: {
    readonly volumes?: readonly PlotVolume[];
    readonly lines?: readonly PlotLine[];
    readonly foreshadows?: readonly PlotForeshadow[];
  };
  readonly manuscript?: {
    readonly chapter?: CurrentChapter;
    readonly chapterIndex?: readonly ChapterIndexEntry[];
    /** Chapters whose files have gone: an author, or an undo, may bring them back. */
    readonly gone?: readonly ChapterIndexEntry[];
  };
}

export const TODO_PAGES = [...DOMAIN_VIEW_PAGE_IDS, 'episodes', 'script', 'shots'] as const;

export type TodoPage = (typeof TODO_PAGES)[number];

export interface DomainTodo {
  readonly label: string;
  readonly note?: string;
  /** The page that the to-do leads to. */
  readonly targetPage?: TodoPage;
  /** "short" follows from the latest conversation, "long" from what the work still lacks. */
  readonly scope?: 'short' | 'long';
  /** What stands in the composer when the author takes the to-do up. */
  readonly prompt?: string;
}

/** What a short drama has decided, and how far it has come. */
export interface DramaDomainSection {
  readonly decisions?: readonly { readonly label: string; readonly value: string }[];
  readonly statusNote?: string;
}

/** The archive file of a project. */
export interface ProjectDomain {
  readonly schemaVersion: number;
  readonly template: ProjectScene | (string & {});
  readonly updatedAt: string;
  readonly stale: boolean;
  readonly archive: ProjectArchive;
  /** What the archive leaves out of it, its agent has dropped. */
  readonly told?: ToldThings;
  readonly binding: ProjectBinding;
  readonly view?: DomainView;
  readonly todos?: readonly DomainTodo[];
  /** The path of an image inside the project. */
  readonly cover?: string;
  readonly drama?: DramaDomainSection;
}

export interface ProjectDomainReadResult {
  readonly domain: ProjectDomain | null;
  readonly stale: boolean;
}
