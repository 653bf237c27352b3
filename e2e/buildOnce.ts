import { build } from '../scripts/build.mjs';

/** Else each of the first windows would, into the same folder, where tests are started from an editor. */
export const setup = () => build(process.cwd());
