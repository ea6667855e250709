import { basename } from 'node:path';
import type { JsonObject } from '../../../../common/json.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { readFile } from '../../../../machine/files/open-file.ts';
import type { EngineRequest, InputItem } from '../../contract/engine-request.ts';
import { liveBlock } from '../../shared/input-parts.ts';
import { textBlock } from '../input-lines.ts';

/** The blocks of a turn's first user line. */
export async function turnContent({ system, input }: Pick<EngineRequest, 'system' | 'input'>): Promise<JsonObject[]> {
  const items: InputItem[] = [{ type: 'text', text: liveBlock(system.volatile) }, ...input];
  // Anthropic refuses a blank block.
  const blocks = await Promise.all(items.filter((item) => item.type !== 'text' || item.text.trim()).map(blockOf));
  return blocks.length > 0 ? blocks : [textBlock('(continue)')];
}

async function blockOf(item: InputItem): Promise<JsonObject> {
  if (item.type === 'text') return textBlock(item.text);
  if (item.type !== 'image')
    return textBlock(asLines([`[file: ${item.name} (${item.mime}) at ${item.path}]`, item.text]));
  const data = await readFile(item.path, 'base64').catch(() => undefined);
  if (data === undefined) return textBlock(`[image unavailable: ${basename(item.path)}]`);
  return { type: 'image', source: { type: 'base64', media_type: item.mime, data } };
}
