import { beforeEach, describe, expect, test } from 'vitest';
import { PROJECT_SITE_TAB_ID } from './rightPanelTabs';
import { useSettingsStore } from './settingsStore';
import { initialTabs } from './tabActions';
import { useWorkspaceStore } from './workspaceStore';

const workspace = () => useWorkspaceStore.getState();
const kinds = () => workspace().rightPanelTabs.map(({ kind }) => kind);
const chapter = (name: string) => ({ path: `正文/${name}.md`, content: name });

beforeEach(() => {
  useSettingsStore.getState().setProjectSiteEnabled(true);
  useWorkspaceStore.setState({ ...initialTabs(), selectedProjectId: '雾渡' });
});

describe('the project site', () => {
  test('stands first whatever is dropped before it, and never closes', () => {
    const first = workspace().addRightPanelFileTab();
    const second = workspace().addRightPanelBrowserTab('https://a.cn', ' 资料 ');
    workspace().reorderRightPanelTab(second, PROJECT_SITE_TAB_ID, 'before');
    expect(workspace().rightPanelTabs.map(({ id }) => id)).toEqual([
      PROJECT_SITE_TAB_ID,
      second,
      first,
    ]);
    workspace().closeRightPanelTab(PROJECT_SITE_TAB_ID);
    expect(kinds()).toEqual(['projectSite', 'browser', 'files']);
  });

  test('goes and comes with its setting', () => {
    workspace().addRightPanelFileTab();
    useSettingsStore.getState().setProjectSiteEnabled(false);
    workspace().ensureDefaultRightPanelTab();
    expect(kinds()).toEqual(['files']);
    useSettingsStore.getState().setProjectSiteEnabled(true);
    workspace().ensureDefaultRightPanelTab();
    expect(kinds()).toEqual(['projectSite', 'files']);
  });
});

test('websites stay when another work is opened, and the documents of the last one do not', () => {
  const site = workspace().addRightPanelBrowserTab('https://a.cn');
  workspace().addRightPanelFileTab();
  workspace().setSelectedFile(chapter('第一夜'));
  workspace().setSelection('灯塔', null);
  expect(kinds()).toEqual(['projectSite', 'browser', 'files']);
  expect(workspace().rightPanelTab).toBe('files');
  expect(workspace().selectedFile).toBeNull();

  workspace().setActiveRightPanelTab(site);
  workspace().setSelection('雾渡', null);
  expect(kinds()).toEqual(['projectSite', 'browser']);
  expect(workspace().activeRightPanelTabId).toBe(site);
});

test('closing the active tab shows its left neighbour, closing another changes nothing', () => {
  const [a, b, c] = [1, 2, 3].map(() => workspace().addRightPanelFileTab()) as [
    string,
    string,
    string,
  ];
  workspace().closeRightPanelTab(a);
  expect(workspace().activeRightPanelTabId).toBe(c);
  workspace().closeRightPanelTab(c);
  expect(workspace().activeRightPanelTabId).toBe(b);
  workspace().closeRightPanelTab(b);
  expect(workspace().rightPanelTab).toBe('projectSite');
});

test('a file opens in the active files tab, but never in the place of a review', () => {
  workspace().addRightPanelFileTab();
  workspace().setSelectedFile(chapter('第一夜'));
  workspace().openRightPanelReviewTab();
  workspace().openRightPanelReviewTab();
  workspace().setSelectedFile(chapter('第二夜'));
  expect(workspace().rightPanelTabs.map(({ title }) => title)).toEqual([
    '项目总控',
    '第一夜.md',
    '审查',
    '第二夜.md',
  ]);
  expect(workspace().draftFileContent).toBe('第二夜');
});

test('each files tab keeps its own text', () => {
  const first = workspace().addRightPanelFileTab();
  workspace().setSelectedFile(chapter('第一夜'));
  workspace().setDraftFileContent('改过');
  workspace().addRightPanelFileTab();
  expect(workspace().draftFileContent).toBe('');
  workspace().setActiveRightPanelTab(first);
  expect(workspace().draftFileContent).toBe('改过');
});

test('without the project site, the last closed file comes back with the panel', () => {
  useSettingsStore.getState().setProjectSiteEnabled(false);
  const only = workspace().addRightPanelFileTab();
  workspace().setSelectedFile(chapter('第一夜'));
  workspace().closeRightPanelTab(only);
  expect(kinds()).toEqual([]);
  workspace().ensureDefaultRightPanelTab();
  expect(workspace().rightPanelTabs.map(({ title }) => title)).toEqual(['第一夜.md']);
});
