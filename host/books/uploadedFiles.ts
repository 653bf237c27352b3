import {
  isFilledText,
  isRecord,
  type JsonRecord,
  listOf,
  rawTextOf,
} from '../../shared/jsonValues';
import type { AssetRelation } from '../../shared/records/bookLedger';
import type { LedgerSource } from './buildLedger';
import { finiteOr0 } from './cleaningSummary';
import { type Fingerprint, readFingerprints } from './sourcePackage';

type UploadedFile = LedgerSource['files'][number];

const numberOrNull = (value: unknown) => (typeof value === 'number' ? value : null);

const countedFile = (asset: JsonRecord, print: Fingerprint | undefined): UploadedFile => {
  const assetId = rawTextOf(asset.assetId);
  const filePath = rawTextOf(asset.filePath);
  return {
    assetId,
    fileName: rawTextOf(asset.fileName) || assetId,
    ...(filePath && { filePath }),
    ...(print?.sha256 && { sha256: print.sha256 }),
    shortHash: rawTextOf(asset.shortHash) || print?.shortHash || '',
    state: 'active',
    chapterCount: finiteOr0(asset.chapterCount),
    charCount: finiteOr0(asset.charCount),
    fromGlobalNo: finiteOr0(asset.fromGlobalNo),
    toGlobalNo: finiteOr0(asset.toGlobalNo),
    volumeNos: listOf(asset.volumeNos).map(finiteOr0),
    firstNumber: numberOrNull(asset.firstNumber),
    lastNumber: numberOrNull(asset.lastNumber),
  };
};

/** An upload that the splitter has left out stays in the ledger, and counts for nothing. */
const duplicateFile = (
  { assetId, fileName }: LedgerSource['ignoredInputs'][number],
  print: Fingerprint | undefined,
): UploadedFile => ({
  assetId,
  fileName: fileName || assetId,
  ...(print?.sha256 && { sha256: print.sha256 }),
  shortHash: print?.shortHash ?? '',
  state: 'fingerprint-duplicate',
  chapterCount: 0,
  charCount: 0,
  fromGlobalNo: 0,
  toGlobalNo: 0,
  volumeNos: [],
  firstNumber: null,
  lastNumber: null,
});

/** What the splitter's files say of the uploads of a book, and what is odd about them. */
export async function readCrossAsset(
  bookRoot: string,
  manifest: JsonRecord,
): Promise<LedgerSource> {
  const prints = await readFingerprints(bookRoot);
  const section = isRecord(manifest.crossAsset) ? manifest.crossAsset : undefined;
  const recordsIn = (list: unknown) => listOf(list).filter(isRecord);
  const ignoredInputs = recordsIn(manifest.ignoredInputs).map((input) => ({
    assetId: rawTextOf(input.assetId),
    fileName: rawTextOf(input.fileName),
    reason: rawTextOf(input.reason),
  }));
  const relations = recordsIn(section?.relations) as unknown as AssetRelation[];
  const duplicateTitles = recordsIn(section?.duplicates).map((entry) => ({
    title: rawTextOf(entry.title),
    assetIds: listOf(entry.assetIds).map(String),
    occurrenceCount: finiteOr0(entry.occurrenceCount),
    sameNumber: Boolean(entry.sameNumber),
  }));
  const counted = recordsIn(section?.assets).filter(({ assetId }) => isFilledText(assetId));
  return {
    files: [
      ...counted.map((asset) => countedFile(asset, prints.get(String(asset.assetId)))),
      ...ignoredInputs.map((input) => duplicateFile(input, prints.get(input.assetId))),
    ],
    relations,
    duplicateTitles,
    ignoredInputs,
    warnings: [
      ...(section
        ? []
        : [
            '源包缺少 crossAsset 段（可能由旧版脚本产出），无法判断各文件的续接关系，建议重新分章。',
          ]),
      ...relations
        .filter(({ kind }) => kind === 'overlaps')
        .map(
          (r) =>
            `${r.previousAssetId} → ${r.assetId}：本卷首章号 ${r.currentFirstNumber} ≤ 上卷末章号 ${r.previousLastNumber}，重叠 ${r.overlapChapters} 章，疑似重复上传。`,
        ),
      ...ignoredInputs.map(
        ({ fileName, reason }) =>
          `「${fileName}」的内容在其他上传文件里都有（${reason}），已跳过不计入章数。`,
      ),
      ...duplicateTitles.map(
        ({ title, assetIds }) =>
          `跨卷重复章名「${title}」出现于 ${assetIds.join(' / ')}，疑似重复上传的同一卷。`,
      ),
    ],
  };
}
