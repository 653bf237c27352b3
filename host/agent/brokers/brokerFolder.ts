import { join } from 'node:path';
import { desktop } from '../../desktop/port';

/** What the host keeps of a run on disk only while it is at work lies in a folder of its own here. */
export const brokersFolder = (): string => join(desktop.app.getPath('userData'), 'codex-brokers');
export const brokerFolder = (runId: string): string => join(brokersFolder(), runId);
