import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { JsonObject } from '../../../../common/json.ts';
import { trimmed } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import type { InputItem } from '../../contract/engine-request.ts';
import type { AcpAgentInfo } from '../connection/acp-connection.ts';

type NamedItem = Extract<InputItem, { name: string }>;

const maxInlineAudio = 20 * mebibyte;

export async function acpPromptBlocks(
  context: string,
  input: InputItem[],
  takes: Pick<AcpAgentInfo, 'images' | 'audio'>,
): Promise<JsonObject[]> {
  const items = await Promise.all(
    input.map((item) => {
      if (item.type === 'text') return texts(item.text);
      if (item.type === 'image') return takes.images ? imageBlocks(item) : texts(`[image: ${item.path}]`);
      return item.type === 'audio' && takes.audio ? audioBlocks(item) : fileBlocks(item);
    }),
  );
  const blocks = [...texts(context), ...items.flat()];
  // An agent takes a prompt that begins so for a command of its own, such as one that installs an extension.
  const opening = blocks.map(({ text }) => trimmed(text)).find(Boolean) ?? '';
  if (/^[/$]/.test(opening)) return [...texts('Message:\n'), ...blocks];
  return blocks.length > 0 ? blocks : texts('(continue)');
}

async function imageBlocks({ path, mime }: { path: string; mime: string }): Promise<JsonObject[]> {
  const data = await readFile(path, 'base64').catch(() => {});
  return data ? [{ type: 'image', mimeType: mime, data }] : texts(`[image unavailable: ${basename(path)}]`);
}

async function audioBlocks(item: NamedItem): Promise<JsonObject[]> {
  const { path, name, mime, text } = item;
  try {
    if ((await stat(path)).size > maxInlineAudio) return [link(item), ...texts(text)];
    return [{ type: 'audio', mimeType: mime, data: await readFile(path, 'base64') }, ...texts(text)];
  } catch {
    return [...texts(`[audio unavailable: ${name}]`), ...texts(text)];
  }
}

function fileBlocks(item: NamedItem): JsonObject[] {
  return item.text ? texts(`[file: ${item.name} (${item.mime}) at ${item.path}]\n${item.text}`) : [link(item)];
}

function link({ path, name, mime }: NamedItem): JsonObject {
  return { type: 'resource_link', uri: pathToFileURL(path).href, name, mimeType: mime };
}

function texts(text: string | undefined): JsonObject[] {
  return text ? [{ type: 'text', text }] : [];
}
