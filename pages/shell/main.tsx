import '@fontsource-variable/noto-serif-sc';
import { initializeAccountClient } from '../account/accountClient';
import { mountDesktopUi } from './mount';

/** The host reads page storage through a hidden copy of this page: there nothing mounts. */
const isAccountMigrationPage =
  location.protocol === 'file:' && location.hash === '#account-migration';

if (!isAccountMigrationPage) {
  initializeAccountClient().catch(console.error);
  mountDesktopUi();
}
