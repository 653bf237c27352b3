import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { readCloselyEnough } from '../../shared/bookBatches';
import { isRecord, listOf, parseJson, textsOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import type {
  DeconstructionRunInput,
  DeconstructionStatus,
  StartBookDeconstructionInput,
} from '../../shared/records/deconstruction';
import type { RunArtifact, RunReference } from '../../shared/records/run';
import { startAgentRun } from '../agent/run/startAgentRun';
import { readJsonFile } from '../disk/jsonFiles';
import { createConversation } from '../projects/conversations';
import { ensureBookDeconProject } from '../projects/newProject';
import { planBatches } from './batchPlan';
import { finiteOr0 } from './cleaningSummary';
import { normalizeConfig } from './configuration';
import { buildDeconstructionInstruction } from './instruction';
import { bookLibraryRoot, CONFIG_FILE, inBookTurn, resolveBookPaths } from './library';
import { scanBatchProgress } from './progress';
import { findReadBatches, takeOverBatches } from './readBatches';
import { readRenumberings } from './renumbering';
import { finishAfterFailure, finishAfterReply } from './runEnd';
import { readRuns, runDirFromInput, runDirOf } from './runFiles';
import { heldStatus, keepStatus } from './runStatus';
import { versionDirOf } from './versionDirs';
import { ensureLibraryDirectory, toDocument, writeLibraryFile } from './writeFailures';
import { takeOverModules } from './writtenModules';

const SCAN_INTERVAL_MS = 3000;
const SKILL = 'book-decon';
/** Its agent opens the templates of the results by itself. */
const TEMPLATE_SKILL = 'book-decon-dimension';

/** How many batches a plan of the splitter's or of an older version has. */
async function countBatches({ batchPlanPath, totalBatches }: DeconstructionRunInput) {
  if (totalBatches) return totalBatches;
  const plan = await readJsonFile(batchPlanPath);
  if (!isRecord(plan)) return 0;
  return finiteOr0(plan.totalBatches) || listOf(plan.batches).length;
}

/** Makes the records of a run; only inside the book's turn. */
async function createRun(
  runId: string,
  input: DeconstructionRunInput,
  phase: DeconstructionStatus['phase'],
): Promise<DeconstructionStatus> {
  const bookRoot = dirname(input.indexPath);
  const runDir = runDirFromInput(input, runId);
  const outputDir = join(bookLibraryRoot(), '.runs', runId);
  await ensureLibraryDirectory(runDir, '创建拆解目录');
  await writeLibraryFile(join(runDir, 'input.json'), toDocument(input), '写入拆解输入');
  await ensureLibraryDirectory(outputDir, '创建拆解输出目录');
  const totalBatches = await countBatches(input);
  return keepStatus({ runId, phase, totalBatches, completedBatches: 0, outputDir, bookRoot });
}

/** Only makes the record of a run, for a book of the library. */
export async function startDeconstruction(
  input: DeconstructionRunInput,
): Promise<DeconstructionStatus> {
  const bookName = basename(dirname(input.indexPath));
  const { indexPath } = resolveBookPaths(bookName);
  return inBookTurn(bookName, () => createRun(randomUUID(), { ...input, indexPath }, 'pending'));
}

/** Looks at the run's results again and again, as long as its agent is at work. */
function followRun(runId: string, agent: Promise<RunArtifact>): void {
  const timer = setInterval(() => void scanBatchProgress(runId), SCAN_INTERVAL_MS);
  agent
    .finally(() => clearInterval(timer))
    .then(
      ({ events }) => finishAfterReply(runId, events ?? []),
      (error) => finishAfterFailure(runId, messageOf(error)),
    )
    .catch(() => {});
}

const attachment = (path: string): RunReference => ({
  id: `book-decon-${path}`,
  kind: 'external-file',
  label: basename(path),
  path,
});

/** Only named: what stands in the prompt goes along with every request, also with those of each helper. */
const sourceText = (path: string): RunReference => ({
  id: `book-decon-${path}`,
  kind: 'external-file',
  label: path,
});

/** Lets the agent take a book apart. Answers as soon as it is at work. */
export async function startBookDeconstruction({
  bookName,
  configJson,
  filePaths,
  skillNames,
}: StartBookDeconstructionInput): Promise<{ readonly runId: string }> {
  const request = parseJson(configJson);
  if (!isRecord(request)) throw new Error('拆解配置不是有效的 JSON。');
  const container = await ensureBookDeconProject();
  const { bookRoot, indexPath, batchPlanPath, configPath: latestPath } = resolveBookPaths(bookName);
  const runId = randomUUID();
  const runDir = runDirOf(bookRoot, runId);
  // The book's own file is for whoever looks there; two runs must not follow one contract.
  const configPath = join(runDir, CONFIG_FILE);

  const { config, totalBatches, conversationId } = await inBookTurn(bookName, async () => {
    const task = await normalizeConfig(bookName, request, filePaths);
    const { scope, processingProfile } = task;
    const runs = await readRuns(bookRoot);
    const read = readCloselyEnough(await findReadBatches(bookRoot, runs), processingProfile);
    const batches = await planBatches(bookRoot, scope, processingProfile, read);
    const config = {
      ...task,
      batches: batches.map(({ batchId, from, to }) => ({ batchId, from, to })),
      renumberings: (await readRenumberings(bookRoot)).length,
    };
    await ensureLibraryDirectory(runDir, '创建拆解目录');
    for (const path of [configPath, latestPath]) {
      await writeLibraryFile(path, toDocument(config), '写入拆解配置');
    }
    const { id: conversationId } = await createConversation(container.id, {
      title: `拆书：${bookName}`,
      visibility: 'hidden',
      kind: 'branch',
      branchPurpose: 'research',
    });
    const versionDir = join(bookRoot, versionDirOf(config));
    const isRead = await takeOverBatches(versionDir, batches, read);
    if (isRead) await takeOverModules(bookRoot, config, runs);
    // The last step that can fail: whatever has a record has an agent, too.
    const totalBatches = batches.length;
    await createRun(runId, { indexPath, batchPlanPath, configPath, totalBatches }, 'running');
    return { config, totalBatches, conversationId };
  });
  // What it has taken over counts from the first moment.
  await scanBatchProgress(runId);
  const names = textsOf(skillNames);
  followRun(
    runId,
    startAgentRun(
      {
        projectId: container.id,
        conversationId,
        clientRunId: runId,
        instruction: buildDeconstructionInstruction(bookName, config, totalBatches),
        language: 'zh-CN',
        skillNames: names.length > 0 ? names : [SKILL],
        allowedSkillNames: [TEMPLATE_SKILL],
        references: [attachment(configPath), ...filePaths.map(sourceText)],
        outputKind: 'deconstruction',
      },
      undefined,
      // The author may stop it while it still waits for an account or for skills.
      { isCancelled: () => heldStatus(runId)?.phase === 'cancelled' },
    ),
  );
  return { runId };
}
