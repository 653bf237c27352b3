import { bridge } from '../bridge/bridge';
import { toast } from './toastStore';

/** Long enough to be read while the workbench is still opening. */
const DURATION = 15_000;

/** Names each record that was found damaged, once. An empty answer says that another page goes on. */
export async function tellOfDamagedRecords(): Promise<void> {
  for (;;) {
    const names = await bridge.awaitDamagedRecords();
    if (names.length === 0) return;
    for (const name of names) {
      toast.warning(`「${name}」的文件已损坏，原文件另存在旁边，能找回的内容都已找回。`, DURATION);
    }
  }
}
