import { create } from 'zustand';
import type { ChatModel, ModelCatalog } from '../../shared/records/aiAccess';
import { bridge } from '../bridge/bridge';
import { FILE_TREE_WIDTH, RIGHT_PANEL_WIDTH, SIDEBAR_WIDTH } from './columnLimits';
import {
  cacheModelCatalog,
  defaultAliasOf,
  hasModel,
  parseModelCatalog,
  readCachedModelCatalog,
  STANDARD_MODEL,
} from './modelCatalog';
import { readEntry, writeEntry } from './pageStorage';
import { choice, flag, range, type SettingField } from './settingFields';

/** Each setting is an entry of its own in page storage: a damaged one costs only itself. */
const fields = {
  appearanceMode: choice(['system', 'light', 'dark'], 'system'),
  accentColor: choice(['orange', 'amber', 'rose', 'graphite'], 'orange'),
  interfaceDensity: choice(['comfortable', 'compact'], 'comfortable'),
  appFont: choice(['geist', 'system', 'serif'], 'geist'),
  editorFont: choice(['serif', 'sans', 'mono'], 'sans'),
  editorFontSize: range({ min: 12, max: 22 }, 14),
  editorLineHeight: range({ min: 1, max: 2.4 }, 2),
  reduceMotion: flag(false),
  showHiddenDirectories: flag(false),
  isLeftSidebarCollapsed: flag(false),
  leftSidebarWidth: range(SIDEBAR_WIDTH, 220),
  rightPanelWidth: range(RIGHT_PANEL_WIDTH, 560),
  fileTreeWidth: range(FILE_TREE_WIDTH, 250),
  imageGenerationEnabled: flag(true),
  projectSiteEnabled: flag(true),
  showComposerModelSelector: flag(true),
};

type FieldValues = {
  readonly [K in keyof typeof fields]: (typeof fields)[K] extends SettingField<infer V> ? V : never;
};
type FieldName = keyof FieldValues;

/** Resetting the look leaves the columns where the author has put them. */
const KEPT_ON_RESET: ReadonlySet<FieldName> = new Set([
  'leftSidebarWidth',
  'rightPanelWidth',
  'fileTreeWidth',
]);

/** For each role that a model is chosen for: the store's names for its models, and the catalogue's. */
const roles = {
  selectedModel: {
    options: 'modelOptions',
    defaultAlias: 'chatModelDefaultAlias',
    inCatalog: { models: 'models', defaultAlias: 'defaultAlias' },
  },
  selectedWritingModel: {
    options: 'writingModelOptions',
    defaultAlias: 'writingModelDefaultAlias',
    inCatalog: { models: 'writingModels', defaultAlias: 'writingDefaultAlias' },
  },
  selectedImageModel: {
    options: 'imageModelOptions',
    defaultAlias: 'imageModelDefaultAlias',
    inCatalog: { models: 'imageModels', defaultAlias: 'imageDefaultAlias' },
  },
  selectedVideoModel: {
    options: 'videoModelOptions',
    defaultAlias: 'videoModelDefaultAlias',
    inCatalog: { models: 'videoModels', defaultAlias: 'videoDefaultAlias' },
  },
} as const;

type Role = keyof typeof roles;
type ModelChoices = {
  readonly [R in Role as (typeof roles)[R]['options']]: readonly ChatModel[];
} & {
  readonly [R in Role as (typeof roles)[R]['defaultAlias']]: string;
} & { readonly [R in Role]: string };

export type AppSettings = FieldValues & { readonly [R in Role]: string };

type Setters = {
  readonly [K in Exclude<keyof AppSettings, 'isLeftSidebarCollapsed'> as `set${Capitalize<K>}`]: (
    value: AppSettings[K],
  ) => void;
};

export type SkillLibrarySource = 'system' | 'community';
/** The balance with the tasks, or what came in and went out. */
export type CreditCenterView = 'tasks' | 'ledger';
export type InvitationSource = 'account_menu' | 'payment_dialog';
export type AccountDialog = 'profile' | 'releases';
export type SkillMarketTab = 'skills' | 'experts' | 'my-skills' | 'my-experts';

/** What lasts as long as the page. */
const pageFlags = {
  isRightPanelCollapsed: false,
  isPreviewMaximized: false,
  isConversationSearchOpen: false,
  isSettingsPanelOpen: false,
  isInternalSettingsOpen: false,
  isCreationPageOpen: false,
  hasPendingDailyCheckin: false,
  /** What the credits dialog shows; null while it is closed. */
  creditCenterView: null as CreditCenterView | null,
  /** From where the author came to the invitations; null while they are closed. */
  invitationSource: null as InvitationSource | null,
  isInvitationBadgeShown: false,
  accountDialog: null as AccountDialog | null,
  /** Where the skills page opens. */
  skillLibrarySource: 'system' as SkillLibrarySource,
  skillMarketTab: 'skills' as SkillMarketTab,
};

interface Actions extends Setters {
  toggleLeftSidebar(): void;
  toggleRightPanel(): void;
  setRightPanelCollapsed(isCollapsed: boolean): void;
  setPreviewMaximized(isMaximized: boolean): void;
  togglePreviewMaximize(): void;
  setConversationSearchOpen(isOpen: boolean): void;
  setSettingsPanelOpen(isOpen: boolean): void;
  setInternalSettingsOpen(isOpen: boolean): void;
  setCreationPageOpen(isOpen: boolean): void;
  setDailyCheckinPending(isPending: boolean): void;
  /** Opens the credits dialog on a view, or closes it. */
  showCreditCenter(view: CreditCenterView | null): void;
  showInvitation(source: InvitationSource | null): void;
  setInvitationBadgeShown(isShown: boolean): void;
  showAccountDialog(dialog: AccountDialog | null): void;
  resetSettings(): void;
  /** Asks the service which models there are. What is chosen stays while it is on offer. */
  refreshChatModels(): Promise<void>;
}

export type SettingsStore = AppSettings &
  ModelChoices &
  typeof pageFlags & { readonly isChatModelCatalogAvailable: boolean } & Actions;

const fieldNames = Object.keys(fields) as FieldName[];
const roleNames = Object.keys(roles) as Role[];

const storageKey = (name: keyof AppSettings) => `quenda:${name}`;
const store = (name: keyof AppSettings, value: unknown) =>
  writeEntry(storageKey(name), String(value));

function readField(name: FieldName): unknown {
  const text = readEntry(storageKey(name));
  return (text === null ? undefined : fields[name].parse(text)) ?? fields[name].fallback;
}

const withoutCatalog: ModelCatalog = {
  models: [STANDARD_MODEL],
  defaultAlias: STANDARD_MODEL.alias,
  writingModels: [],
  writingDefaultAlias: '',
  imageModels: [],
  imageDefaultAlias: '',
  videoModels: [],
  videoDefaultAlias: '',
};

/** The catalogue as the store holds it. A model that is no longer on offer gives way to the default. */
function modelChoices(catalog: ModelCatalog, chosen: (role: Role) => string): ModelChoices {
  return Object.fromEntries(
    roleNames.flatMap((role) => {
      const { options, defaultAlias, inCatalog } = roles[role];
      const models = catalog[inCatalog.models];
      const initial = defaultAliasOf(models, catalog[inCatalog.defaultAlias]);
      const selected = hasModel(models, chosen(role)) ? chosen(role) : initial;
      return [
        [options, models],
        [defaultAlias, initial],
        [role, selected],
      ];
    }),
  ) as unknown as ModelChoices;
}

/** The author's own settings. Each setter writes its entry first, so that both always agree. */
export const useSettingsStore = create<SettingsStore>()((set, get) => {
  const cached = readCachedModelCatalog();
  const put = (change: Partial<AppSettings>) => {
    for (const [name, value] of Object.entries(change)) store(name as keyof AppSettings, value);
    set(change);
  };
  const setter = (name: keyof AppSettings) => {
    const clean = (name in fields && fields[name as FieldName].clean) as
      | ((value: unknown) => unknown)
      | false;
    return (value: unknown) => put({ [name]: clean ? clean(value) : value });
  };
  const setters = Object.fromEntries(
    [...fieldNames, ...roleNames].map((name) => [
      `set${name.charAt(0).toUpperCase()}${name.slice(1)}`,
      setter(name),
    ]),
  ) as unknown as Setters;

  return {
    ...(Object.fromEntries(fieldNames.map((name) => [name, readField(name)])) as FieldValues),
    ...modelChoices(cached ?? withoutCatalog, (role) => readEntry(storageKey(role)) ?? ''),
    isChatModelCatalogAvailable: cached !== null,
    ...pageFlags,
    ...setters,

    toggleLeftSidebar: () => put({ isLeftSidebarCollapsed: !get().isLeftSidebarCollapsed }),
    toggleRightPanel: () => set({ isRightPanelCollapsed: !get().isRightPanelCollapsed }),
    setRightPanelCollapsed: (isRightPanelCollapsed) => set({ isRightPanelCollapsed }),
    setPreviewMaximized: (isPreviewMaximized) => set({ isPreviewMaximized }),
    togglePreviewMaximize: () => set({ isPreviewMaximized: !get().isPreviewMaximized }),
    setConversationSearchOpen: (isConversationSearchOpen) => set({ isConversationSearchOpen }),
    setSettingsPanelOpen: (isSettingsPanelOpen) => set({ isSettingsPanelOpen }),
    setInternalSettingsOpen: (isInternalSettingsOpen) => set({ isInternalSettingsOpen }),
    setCreationPageOpen: (isCreationPageOpen) => set({ isCreationPageOpen }),
    setDailyCheckinPending: (hasPendingDailyCheckin) => set({ hasPendingDailyCheckin }),
    showCreditCenter: (creditCenterView) => set({ creditCenterView }),
    showInvitation: (invitationSource) => set({ invitationSource }),
    setInvitationBadgeShown: (isInvitationBadgeShown) => set({ isInvitationBadgeShown }),
    showAccountDialog: (accountDialog) => set({ accountDialog }),

    resetSettings() {
      const state = get();
      put({
        ...Object.fromEntries(
          fieldNames
            .filter((name) => !KEPT_ON_RESET.has(name))
            .map((name) => [name, fields[name].fallback]),
        ),
        ...Object.fromEntries(roleNames.map((role) => [role, state[roles[role].defaultAlias]])),
      });
    },

    async refreshChatModels() {
      const answer = parseModelCatalog(await bridge.getAiChatModels());
      if (!answer) return;
      const before = get();
      // What the author chose stays chosen: it may be missing from this one answer.
      const choices = modelChoices(answer, (role) => readEntry(storageKey(role)) ?? before[role]);
      cacheModelCatalog({
        ...answer,
        defaultAlias: choices.chatModelDefaultAlias,
        writingDefaultAlias: choices.writingModelDefaultAlias,
        imageDefaultAlias: choices.imageModelDefaultAlias,
        videoDefaultAlias: choices.videoModelDefaultAlias,
      });
      set({ ...choices, isChatModelCatalogAvailable: true });
    },
  };
});

/** The name of a chat model, or its alias when the catalogue does not list it. */
export const modelDisplayName = (alias: string): string =>
  useSettingsStore.getState().modelOptions.find((model) => model.alias === alias)?.name ?? alias;

/** The chat models for a menu that must also show a choice that is no longer on offer. */
export function modelOptionsIncluding(alias: string): readonly ChatModel[] {
  const { modelOptions } = useSettingsStore.getState();
  if (!alias || hasModel(modelOptions, alias)) return modelOptions;
  return [{ ...STANDARD_MODEL, alias, name: alias, isDefault: false }, ...modelOptions];
}
