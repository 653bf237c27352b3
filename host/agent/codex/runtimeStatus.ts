import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { AgentRuntimeStatus, AgentSetupStatus } from '../../../shared/records/agentRuntime';
import { codexBinaryPath } from './binaryPath';
import { CODEX_VERSION } from './codexHome';
import { instructionsPath, profileRoot } from './instructions';

const update = { enabled: false } as const;

/** The program ships with the workbench: there is nothing to install, and a lack is no failure. */
export async function openClawRuntimeStatus(): Promise<AgentRuntimeStatus> {
  try {
    const command = codexBinaryPath();
    await access(command);
    return {
      phase: 'ready',
      message: `Codex ${CODEX_VERSION}`,
      selected: {
        source: 'embedded',
        command,
        version: CODEX_VERSION,
        rootPath: dirname(command),
      },
      embedded: { exists: true, version: CODEX_VERSION },
      update,
    };
  } catch {
    return {
      phase: 'unavailable',
      error: '安装包缺少 Codex 运行环境，请重新安装客户端。',
      embedded: { exists: false },
      update,
    };
  }
}

export const openClawSetupStatus = async (): Promise<AgentSetupStatus> => ({
  enabled: true,
  shouldPrompt: false,
  configured: true,
  profile: 'codex',
  profileRoot: profileRoot(),
  configPath: instructionsPath(),
  authPath: '',
  runtimeAvailable: (await openClawRuntimeStatus()).phase === 'ready',
});
