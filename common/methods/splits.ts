import { is } from '../fields/is.ts';
import type { SplitGroupView, SplitPartView } from '../records/split.ts';
import { reading, repeatable, skip } from './method.ts';

export const splitMethods = {
  'splits.list': reading<SplitGroupView[]>().takesOnly('The work that agents have split into parts, newest first.', {
    agentId: is.agentId.maybe(),
    parentRunId: is.id.about('The turn that split.').maybe(),
    groupId: is.id.maybe(),
    conversationId: is.id.maybe(),
    active: is.boolean.about('Only groups whose results are not all taken in yet.').maybe(),
    limit: is.integer(1, 200).maybe(),
    skip,
  }),
  'splits.get': reading<{ split: SplitPartView; group: SplitGroupView }>().takesOnly('One part with its group.', {
    id: is.id,
  }),
  'splits.stop': repeatable<{ stopped: number }>().takesOnly('Stops a part, or all parts of a group.', {
    id: is.id.maybe(),
    groupId: is.id.maybe(),
  }),
};
