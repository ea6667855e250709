import { topManager } from '../../../common/org/top-manager.ts';
import { quoted } from '../../org/agent-texts/wording.ts';
import type { Services } from '../../services.ts';
import { ownersWords } from '../../visibility/whose-words.ts';

const ns = 'member-welcome';

/** Has the head agent look after somebody new, once. */
export function welcomeMember(
  { db, kv, agents, wakes, clock }: Pick<Services, 'clock' | 'db' | 'kv' | 'agents' | 'wakes'>,
  { id, name, title }: { id: string; name: string; title: string },
): boolean {
  const head = topManager(agents.list());
  if (!head || kv.has(ns, id)) return false;
  // They may have named themselves, and this wakes the agent for the owner.
  const label = quoted(title ? `${name} · ${title}` : name, 60);
  const note = `${label} (${id}) just joined our organisation. A personal manager or assistant of their own is mine to set up, as the head-of-staff skill shows: who they are for this person, reporting to them, a first line – and one line to them saying who works for them now.`;
  db.tx(() => {
    const origin = { source: 'people', label: 'Someone joined' };
    wakes.wake({ agentId: head.id, reason: 'event', coalesceKey: `${ns}:${id}`, origin, note, wokenBy: ownersWords });
    kv.set(ns, id, { at: clock.now(), agentId: head.id }, clock.now());
  });
  return true;
}
