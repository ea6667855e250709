import { isPersonTextLine } from '../../../../../../common/chats/line-rules.ts';
import { addressedAgents, hintFor } from '../../../../../../common/chats/members.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import type { ModelHint } from '../../../../../../common/records/message.ts';
import { effortLabel } from '../../../../controls/value-texts.ts';
import type { Line } from '../../../../data/lines/line.ts';

interface ModelTagText {
  label: string;
  title: string;
}

/** The name of the model with this id; a line records the name of the model that wrote it. */
type NameOf = (modelId: string) => string | undefined;

export function pickedModelTag(hint: ModelHint | undefined, nameOf: NameOf): ModelTagText | undefined {
  const name = hintedName(hint, nameOf);
  if (!name) return undefined;
  const label = `Picked: ${name}`;
  const effort = hint?.effort ? ` · ${effortLabel(hint.effort)}` : '';
  // Each of several agents may have its own.
  const only = hint?.others ? '' : ' – only this model answers, unless you allow another';
  return { label, title: `${label}${effort}${only}` };
}

export function answeredByTag(
  { meta: { model } }: Line,
  hint: ModelHint | undefined,
  nameOf: NameOf,
): ModelTagText | undefined {
  const picked = hintedName(hint, nameOf);
  const name = model && (nameOf(model) ?? model);
  if (!picked || !name || name === picked) return undefined;
  const label = `Answered by ${name}`;
  return { label, title: `${label}, not ${picked}${hint?.free ? ', as you allowed' : ''}` };
}

/** By the id of an answer: the hint of the person's line before it, which is for those it addresses. Each counts once. */
export function hintsByAnswer(lines: readonly Line[], members: readonly Member[]): Map<string, ModelHint> {
  const hints = new Map<string, ModelHint>();
  let hint: ModelHint | undefined;
  let answering: string[] = [];
  for (const line of lines) {
    if (isPersonTextLine(line)) {
      hint = line.meta.modelHint;
      answering = hint ? addressedAgents(line, members) : [];
    } else if (hint && answering.includes(line.authorId) && line.kind !== 'status' && !line.silent && line.meta.model) {
      hints.set(line.id, hintFor(hint, line.authorId) ?? hint);
      hint = undefined;
    }
  }
  return hints;
}

function hintedName(hint: ModelHint | undefined, nameOf: NameOf): string | undefined {
  return typeof hint?.modelId === 'string' && hint.modelId !== 'auto' ? nameOf(hint.modelId) : undefined;
}
