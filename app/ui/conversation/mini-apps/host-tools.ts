import {
  appFileLimits,
  appFileName,
  checkAppBlock,
  checkAppFile,
  resolveAppFileMime,
} from '../../../../common/blocks/app-file-checks.ts';
import { blockId } from '../../../../common/blocks/block.ts';
import { errorText } from '../../../../common/errors.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { asText } from '../../../../common/json.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { pageTheme } from '../../controls/markdown/diagram/diagram-view.tsx';
import { renderDiagram } from '../../controls/markdown/diagram/render-diagram.ts';
import { uploadInPieces } from '../../data/files/upload-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails, failedWith } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { limitedApp } from '../../foundation/platform.ts';
import type { FrameState } from './frame-state.ts';
import type { AppBlock } from './protocol.ts';
import { toolError, toolResult } from './protocol.ts';

const notATodo = 'This app is not a to-do.';
const cannotStore = 'This device cannot store files for mini-apps.';
const uploads = new Map<string, { count: number; bytes: number; busy: boolean; refused: number }>();

export interface FrameTools {
  state: FrameState;
  record(args: JsonObject): Promise<JsonObject>;
}

/** All that a mini-app can do through the runtime, and only ever for its own block. */
export async function runHostTool(
  { messageId, index, attrs }: AppBlock,
  name: unknown,
  args: JsonObject,
  { state, record }: FrameTools,
): Promise<JsonObject> {
  const block = { messageId, blockIndex: index };
  const key = blockId(messageId, index);
  const canStore = canCall('files.uploadChunk') && canCall('blocks.file');
  switch (name) {
    case 'ot_event':
      await rpc.call('blocks.event', { ...block, name: asText(args.name), data: args.data ?? undefined });
      return toolResult({ ok: true });
    case 'ot_complete':
      if (!attrs.todo) return toolError(notATodo);
      await rpc.call('blocks.answer', { ...block, answer: args.data ?? null, clientId: `app:${key}` });
      return toolResult({ ok: true });
    case 'ot_state_get':
      return toolResult({ state: await state.read() });
    case 'ot_state_set':
      state.keep(args.state ?? null);
      return toolResult({ ok: true });
    case 'ot_mermaid':
      return toolResult({ svg: await renderDiagram(asText(args.source), pageTheme()) });
    case 'ot_record':
      if (!attrs.todo) return toolError(notATodo);
      if (limitedApp) return toolError('Recording is unavailable in this iPhone app.');
      if (!canStore) return toolError(cannotStore);
      return record(args);
    case 'ot_upload':
      if (!canStore) return toolError(cannotStore);
      return attrs.todo ? uploadAppFile(block, args) : toolError(notATodo);
    default:
      return toolError('Unknown tool.');
  }
}

async function uploadAppFile(block: { messageId: string; blockIndex: number }, { data, name: written }: JsonObject) {
  if (!(data instanceof Blob)) return toolError('ot.upload needs a Blob or bytes.');
  const mime = resolveAppFileMime(data.type, asText(written));
  const name = appFileName(asText(written), mime);
  const key = blockId(block.messageId, block.blockIndex);
  const held = uploads.get(key) ?? { count: 0, bytes: 0, busy: false, refused: 0 };
  uploads.set(key, held);
  const refusal =
    checkAppFile({ name, mime, size: data.size }, appFileLimits) ||
    (held.busy && 'Another file of this app is still being stored.') ||
    (held.refused >= 3 && "This mini-app's files were refused too often.") ||
    checkAppBlock(held, data.size, appFileLimits);
  if (refusal) return toolError(refusal);

  let stored: StoredFile | undefined;
  held.busy = true;
  try {
    stored = await uploadInPieces(data.slice(0, data.size, mime), name);
    const params = { ...block, fileId: stored.id };
    const register = () => rpc.call('blocks.file', params);
    const { file, count, bytes } = await register().catch((error) =>
      failedWith(error, 'unavailable') ? register() : Promise.reject(error),
    );
    Object.assign(held, { count, bytes });
    return toolResult({ fileId: file.id, name, mime: file.mime, size: file.size });
  } catch (error) {
    if (stored) {
      const { count, bytes } = errorDetails(error);
      const totals =
        typeof count === 'number' && typeof bytes === 'number' ? { count, bytes } : { bytes: held.bytes + data.size };
      Object.assign(held, totals, { refused: held.refused + 1 });
    }
    return toolError(errorText(error).trim() || 'The file could not be stored.');
  } finally {
    held.busy = false;
  }
}
