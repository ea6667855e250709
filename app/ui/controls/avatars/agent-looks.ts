import { sameAvatar } from '../../../../common/org/avatars.ts';
import type { ShownInitials } from '../../../../common/org/spread-avatars.ts';
import { spreadAvatars } from '../../../../common/org/spread-avatars.ts';
import { activeAgentList } from '../../data/organisation.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { steadyList } from '../../data/steady-list.ts';

/** The letters and colours that tell the agents apart. An avatar is drawn again only when its own change. */
export const agentLooks = new SignalMap<ShownInitials>();

steadyList(
  () => activeAgentList.value,
  (a, b) => a.id === b.id && a.name === b.name && sameAvatar(a.avatar, b.avatar),
).subscribe((agents) => {
  const looks = spreadAvatars(agents);
  for (const [id, { text, color }] of looks) {
    const old = agentLooks.peek(id);
    if (old?.text === text && old.color === color) looks.set(id, old);
  }
  agentLooks.replace(looks);
});
