import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { connectorHas } from '../../../common/connectors/transports.ts';
import { errorText, systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { baseType, extensionOfType } from '../../../common/media/mime-type.ts';
import { percentDecoded } from '../../../common/percent-decoded.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { cutText, lastChars } from '../../../common/text/cut-text.ts';
import { slugOf } from '../../../common/text/slug.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { tryParseUrl, urlHost } from '../../../common/web-hosts.ts';
import { isThere } from '../../../machine/files/is-there.ts';
import { writeFileSync } from '../../../machine/files/open-file.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { documentText, isDocument } from '../../media/documents/document-text.ts';
import { mediaBlock, storeMediaFile } from '../../media/library/tool-media.ts';
import { publicDownloader } from '../../prompts/skills/install/public-download.ts';
import { noteLinksOfLetter } from '../../security/gate/known-links.ts';
import type { UsedSecrets } from '../../security/secrets/tools/use-secrets.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { realPathOfTail, workspacePath } from '../../tools/files/workspace-paths.ts';
import { passGate } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import type { McpContent, McpToolResult } from '../mcp/app-connection.ts';
import type { AppTool } from './app-tool.ts';

const maxFiles = 10;
const maxLinkedBytes = 100 * mebibyte;
const maxRead = 2 * mebibyte;
const maxLinkedMs = 45 * secondMs;
const maxReasonChars = 200;

interface Saving {
  context: ToolContext;
  /** The app's name. */
  app: string;
  /** What the call sent must not come back as a file, which nothing masks. */
  secrets: UsedSecrets;
  /** False once answers of the app may no longer be kept whole. */
  mayKeep(): boolean;
  /** They came with a letter. */
  isMail?: boolean;
  /** The new file that the call names for it, in place of the media library. */
  target?: string;
}

/** Puts the files of an answer into the media library, and in their place what the agent needs to use them. */
export async function saveAppFiles(result: McpToolResult, saving: Saving): Promise<McpToolResult> {
  const { context } = saving;
  const deadline = AbortSignal.any([context.signal, AbortSignal.timeout(maxLinkedMs)]);
  const download = publicDownloader(context.services.outside);
  let files = 0;
  let linkedBytes = 0;
  let failed = 0;

  const saveInline = async (kind: string, base64: string, mime: string, uri = ''): Promise<McpContent> => {
    if (++files > maxFiles) return note(`[${kind} not saved: one answer keeps at most ${maxFiles} files]`);
    try {
      const name = savedName({ address: uri, app: saving.app, kind, mime });
      return note(await saveAppFile(Buffer.from(base64, 'base64'), name, mime, saving));
    } catch (error) {
      failed += 1;
      return note(`[${kind} not saved: ${cutText(errorText(error), maxReasonChars)}]`);
    }
  };

  const saveLinked = async (uri: string, mime: string): Promise<McpContent[]> => {
    if (++files > maxFiles) return [];
    try {
      if (saving.secrets.isIn(Buffer.from(uri))) throw new Error(holdsSecret);
      if (!saving.mayKeep()) throw new Error(policyChanged);
      await passLink(context, uri);
      context.status('saving a file from the app');
      const bytes = await download(new URL(uri), { maxBytes: maxLinkedBytes - linkedBytes, signal: deadline });
      linkedBytes += bytes.length;
      const name = savedName({ address: uri, app: saving.app, kind: 'file', mime });
      return [note(await saveAppFile(bytes, name, mime, saving))];
    } catch (error) {
      const why = cutText(errorText(error), maxReasonChars);
      return [note(`[the linked file was not saved, so only its link is here and it may stop working: ${why}]`)];
    }
  };

  const content: McpContent[] = [];
  for (const item of result.content) {
    if (item.type === 'audio' && item.data) {
      content.push(await saveInline('audio', item.data, item.mimeType));
    } else if (item.type === 'resource' && item.resource.blob && item.resource.text === undefined) {
      const { blob, mimeType = 'application/octet-stream', uri } = item.resource;
      content.push(await saveInline('binary resource', blob, mimeType, uri));
    } else if (item.type === 'resource_link' && isFileLink(item.uri, item.mimeType)) {
      content.push(item, ...(await saveLinked(item.uri, baseType(item.mimeType ?? ''))));
    } else {
      content.push(item);
    }
  }
  return { ...result, content, ...(saving.target !== undefined && failed > 0 && { isError: true }) };
}

/** In a turn for somebody outside, what the app was told may stand in the address. */
async function passLink(context: ToolContext, uri: string): Promise<void> {
  if (!colleagueView(context.services, context.runId)?.standing.some(isOutsider)) return;
  const step = { name: 'app.link', args: { uri }, series: true, effect: { summary: `Download ${uri}` } };
  await passGate(step, [{ capability: 'web', site: urlHost(uri), address: uri }], context);
}

const holdsSecret = 'It contains a secret value of this call.';
const policyChanged = 'Result policy changed.';

/** Gives the lines that tell the agent how to use the file. */
async function saveAppFile(
  bytes: Buffer,
  name: string,
  mime: string,
  { context, secrets, mayKeep, target, isMail }: Saving,
): Promise<string> {
  if (secrets.isIn(bytes) || secrets.isIn(Buffer.from(`${name}\n${mime}`))) throw new Error(holdsSecret);
  if (isMail) noteLinksOfLetter(context.services, await attachedText(context.services.paths, bytes, name));
  if (!mayKeep()) throw new Error(policyChanged);
  if (target) {
    writeNewFile(target, bytes);
    return `Saved as ${target} (${mime}, ${bytes.length} bytes).`;
  }
  const { row, chatId } = await storeMediaFile(context, bytes, name, mime);
  const { fileId } = row;
  const path = context.services.files.path(fileId);
  const saved = `File saved: fileId ${fileId} (${row.mime}, ${bytes.length} bytes), stored at ${path}`;
  return `${saved}\n${chatId ? useInChat(row) : 'This run has no chat of mine, so the file stays private: media.describe it before attaching the fileId.'}`;
}

/** What an agent reads of it later, by whatever tool. */
async function attachedText(paths: DataPaths, bytes: Buffer, name: string): Promise<string> {
  if (!isDocument(bytes, name)) return bytes.subarray(0, maxRead).toString();
  return documentText(paths, bytes, name).catch(() => '');
}

function useInChat(row: Parameters<typeof mediaBlock>[0] & { mime: string }): string {
  if (!/^(image|audio|video)\//.test(row.mime)) return 'Send the fileId as an attachment to share it.';
  return `Show it in the chat with the \`\`\`ui block below (or send the fileId as an attachment).\n${mediaBlock(row)}`;
}

function isFileLink(uri: string, mimeType: string | undefined): boolean {
  const url = tryParseUrl(uri);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  const mime = baseType(mimeType ?? '');
  return mime
    ? /^(audio|video|image)\/|^application\/(pdf|zip|octet-stream)$/.test(mime)
    : hasMediaExtension(url.pathname);
}

function note(text: string): McpContent {
  return { type: 'text', text };
}

function hasMediaExtension(path: string): boolean {
  return /\.(?:mp3|wav|ogg|opus|flac|m4a|aac|webm|mp4|mov|png|jpe?g|webp|gif|pdf|zip)$/i.test(path);
}

/** A file's own name where its address has one, else one made of the app's name and the kind of file. */
function savedName(file: { address: string; app: string; kind: string; mime: string }): string {
  const last = tryParseUrl(file.address)?.pathname.split('/').at(-1) ?? '';
  const own = lastChars(percentDecoded(last), 80);
  if (/\.[a-z\d]{1,5}$/i.test(own)) return own;
  const extension = extensionOfType(file.mime);
  return `${own || `${slugOf(file.app) || 'app'}-${file.kind}`}${extension ? `.${extension}` : ''}`;
}

// An attachment that is filed among somebody's files: always as a new one, so that filing never costs what was there.

export function savesFile({ connector, tool }: AppTool): boolean {
  return connectorHas(connector, 'letters') && tool.name === 'save_attachment';
}

/** Where the call files what the app gives. */
export function newFileOf(tool: AppTool, { path }: JsonObject, context: ToolContext): string | undefined {
  return savesFile(tool) && path ? workspacePath(context, asText(path)) : undefined;
}

export function newFileRefusal(context: ToolContext, { path }: JsonObject): string | undefined {
  if (!path) return undefined;
  const { data, workspace } = context.services.paths;
  const target = workspacePath(context, asText(path));
  const real = resolveRealPath(target);
  // The app obeys what lies there, and nobody has read what an attachment says.
  if (realPathWithin(resolveRealPath(data), real) && !realPathWithin(resolveRealPath(workspace), real))
    return `${target} lies in the app's own data folder, where no attachment goes.`;
  return attempt(() => isThere(target)) ? takenText(target) : undefined;
}

function writeNewFile(path: string, bytes: Buffer): void {
  const real = realPathOfTail(path);
  mkdirSync(dirname(real), { recursive: true });
  try {
    writeFileSync(real, bytes, { flag: 'wx' });
  } catch (error) {
    if (systemErrorCode(error) !== 'EEXIST') throw error;
    throwBadRequest(takenText(path));
  }
}

function takenText(path: string): string {
  return `${path} is there already: I choose a name that is free.`;
}
