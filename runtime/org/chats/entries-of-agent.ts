import { asObject, isPlainObject, ownValue } from '../../../common/json.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';

/** The settings as given, where each map by agent has the stored entries of all others. */
export function withEntriesOf(agentId: string, stored: ChatSettings, given: ChatSettings): ChatSettings {
  const settings = Object.entries(given).map(([name, value]) => {
    if (!isPlainObject(value)) return [name, value];
    const { [agentId]: _, ...others } = asObject(ownValue({ ...stored }, name));
    const own = ownValue(value, agentId);
    return [name, own === undefined ? others : { ...others, [agentId]: own }];
  });
  return Object.fromEntries(settings);
}
