import type { Line } from '../../app/ui/data/lines/line.ts';

/** An agent's line with the id "m<seq>". */
export function sampleLine(seq: number, changes: Partial<Line> = {}): Line {
  return {
    id: `m${seq}`,
    conversationId: 'chat',
    seq,
    authorId: 'ada',
    authorKind: 'agent',
    kind: 'text',
    body: '',
    attachments: [],
    mentions: [],
    priority: 'normal',
    state: 'final',
    silent: false,
    meta: {},
    createdAt: seq,
    ...changes,
  };
}
