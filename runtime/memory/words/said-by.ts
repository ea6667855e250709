// A note of what others have said names them in its source, "said by Ann · run:…". So it keeps them wherever it goes: into
// older versions, to the owner's other PCs, through a backup. Whatever shows an agent a note's words shows that, too.
import type { KnowledgeSource } from '../../../common/records/knowledge.ts';
import { wordOverlapShare } from './text-similarity.ts';

const heard = /^(?:agent:)?said by ([^·]+)/;
/** Of a text that goes on with another one, so much at least stood there. */
const shareOfSame = 1 / 3;

export function sourceFrom(names: string, source: string): string {
  return `said by ${names.replaceAll('·', ' ')} · ${source}`;
}

/** "said by Ann"; empty for what the owner said or an agent found out. */
export function saidBy(source: Partial<KnowledgeSource> | string | undefined): string {
  const names = namesIn(typeof source === 'object' ? source.ref : source);
  return names && `said by ${names}`;
}

/** The source of a note's next version: what goes on with their words is still theirs, whoever writes it down. */
export function nextSource(
  old: { source?: string; text: string },
  next: { source?: string; title: string; text: string },
): string | undefined {
  const names = namesIn(old.source);
  if (!names || namesIn(next.source)) return next.source;
  const isSame = (wordOverlapShare(old.text, `${next.title} ${next.text}`) ?? 1) >= shareOfSame;
  return isSame ? sourceFrom(names, next.source ?? 'agent') : next.source;
}

function namesIn(source = ''): string {
  return heard.exec(source)?.[1]?.trim() ?? '';
}
