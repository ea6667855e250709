import { stat } from 'node:fs/promises';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { sniffBytes } from '../../../machine/files/sniff-mime.ts';
import { decideMime, mediaKindOf } from '../../media/facts/file-types.ts';
import { mediaForTool } from '../../media/library/tool-media.ts';
import { storedFileAt } from '../../media/tools/stored-file-at.ts';
import { Yes } from '../../security/gate/yes.ts';
import { realWorkspacePath } from '../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { resultContentText, toToolResult } from '../../tools/tool-result.ts';

export interface ImageRequest {
  name: string;
  kind: 'screen' | 'file' | 'path';
}

interface ImageSource {
  fileId: string;
  mime: string;
  /** It was put into the store for the report alone. */
  isCopy?: true;
}

/** The stored file behind an image that an agent wants to send. What is not stored yet gets stored. */
export function reportImageSource(context: ToolContext, { kind, name }: ImageRequest): Promise<ImageSource> {
  if (kind === 'screen') return takeScreenForReport(context);
  return kind === 'file' ? storedImage(context, name) : imageAtPath(context, name);
}

async function takeScreenForReport(context: ToolContext): Promise<ImageSource> {
  const { tools, files } = context.services;
  const camera = tools.get('computer.screenshot');
  if (!camera || camera.worksWhen?.here(context.services) === false) throwUnavailable('this PC offers no screen here');
  const result = toToolResult(await camera.run({}, { ...context, yes: Yes.to(context.agent.id) }));
  const image = result.content.find((part) => part.type === 'image');
  if (result.isError || !image) {
    const texts = result.content.flatMap((part) => (part.type === 'text' ? part.text : []));
    throwUnavailable(texts.join(' ') || 'the screen could not be taken');
  }
  const bytes = Buffer.from(image.dataBase64, 'base64');
  const mime = decideMime(bytes.subarray(0, 64), '', image.mime);
  if (mediaKindOf(mime) !== 'image') throwUnavailable('the screen image cannot be read');
  const { id } = await files.put(bytes, mime === 'image/png' ? 'screen.png' : 'screen.jpg', mime);
  return { fileId: id, mime, isCopy: true };
}

async function storedImage(context: ToolContext, reference: string): Promise<ImageSource> {
  const found = mediaForTool(context, reference, 'send');
  if ('refused' in found) throw new OstrelError('forbidden', resultContentText(found.refused));
  const { fileId, mime, kind } = found.info;
  return kind === 'image' ? { fileId, mime } : throwBadRequest('it is no image');
}

async function imageAtPath(context: ToolContext, written: string): Promise<ImageSource> {
  const { files } = context.services;
  const path = realWorkspacePath(context, written);
  const stored = storedFileAt(context.services, path);
  if (stored) return storedImage(context, stored);
  const stats = await stat(path).catch(() => undefined);
  if (!stats?.isFile()) throw new OstrelError('not_found', 'there is no file at this path');
  // Looked at first: a film would be copied whole.
  const mime = decideMime(await readHead(path, sniffBytes), path);
  if (mediaKindOf(mime) !== 'image') throwBadRequest('this file is no image');
  return { fileId: (await files.putPath(path)).id, mime, isCopy: true };
}
