import { isOfTask } from '../../../../../../common/chats/line-rules.ts';
import { humanId } from '../../../../../../common/ids.ts';
import { asText, isPlainObject, tryParseJson } from '../../../../../../common/json.ts';
import { brief } from '../../../../../../common/text/cut-text.ts';
import { chatsById } from '../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { authorName } from '../../../../data/organisation.ts';
import { seesAsColleague } from '../../../../data/owned.ts';
import { toolPhrases } from '../../../../runs/tool-phrases.ts';

/** The runtime's words, in which an owner without a name is "the person", as agents call them. */
const namelessOwner = /(^|→ |· |\(by )the person(?= →| ·|\)|$)/g;

export function statusText({ meta, body, conversationId }: Line): string {
  const isOthers = seesAsColleague(chatsById.get(conversationId) ?? {});
  const owner = isOthers ? 'the owner' : authorName(humanId);
  return (meta.status?.text ?? body).replace(namelessOwner, (_, before) => before + owner);
}

export function statusTaskId(line: Line): string | undefined {
  return isOfTask(line) ? asText(line.meta.status?.details?.taskId) || line.taskId : undefined;
}

/** A step that was cut off is named by what it was doing, instead of by its arguments' JSON. */
export function cutOffStepText(line: Line): string {
  const text = statusText(line);
  const match = line.meta.status?.details?.unknownEffect && /^(Cut off by [^:]+): (\S+)(?: – (.*))?$/s.exec(text);
  if (!match) return text;
  const [, lead, tool = '', details = '{}'] = match;
  const args = tryParseJson(details);
  if (!isPlainObject(args)) return `${lead}: ${details}`;
  const { active, target } = toolPhrases.get()?.toolStepPhrase(tool, args) ?? { active: tool, target: '' };
  return `${lead}: ${active} ${brief(target, 80)}`.trimEnd();
}
