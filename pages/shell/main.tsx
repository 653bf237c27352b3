import '@fontsource-variable/noto-serif-sc';
import { HOST_MARK } from '../../shared/addresses';
import { initializeAccountClient } from '../account/accountClient';
import { mountDesktopUi } from './mount';

/** The host reads page storage through a hidden copy of this page: there nothing mounts. */
const isAccountMigrationPage =
  location.protocol === 'file:' && location.hash === '#account-migration';

/** Without its host the page would show a sample, and whatever is written there would reach no disk. */
const hasLostHost = location.search === HOST_MARK && !window.quenda;

if (hasLostHost) {
  const notice = document.querySelector('#boot p');
  if (notice) notice.textContent = '页面没有连接到工作台，正在重新载入…';
} else if (!isAccountMigrationPage) {
  initializeAccountClient().catch(console.error);
  mountDesktopUi();
}
