// Calls for pictures of the app. Whoever takes them puts a `DemoCalls` into this browser's storage before the page loads:
// the call screens then show sample calls, and nothing that is pressed in them reaches the runtime.
import { effect } from '@preact/signals';
import type { callMethods } from '../../../../common/methods/calls.ts';
import type { ListedCall, LiveCallState } from '../../../../common/records/call.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { StandIn } from '../../foundation/link/rpc-client.ts';
import { readLocalJson } from '../../foundation/storage/local-store.ts';
import { liveConversation, livePhase } from '../../voice/talk/talk-state.ts';
import { recentCallList, reloadRecentCalls } from '../recent/recent-calls.ts';
import { applyCallState, callStates, dropCallState, liveCalls } from '../state/call-store.ts';
import { demoCalls } from '../state/demo-mark.ts';
import { type SampleCall, type SamplePlaces, sampleCall, sampleEngines, sampleRecentCalls } from './sample-calls.ts';

interface DemoCalls {
  /** The chat in which the samples are. */
  chat: string;
  state?: SampleCall;
  ring?: Pick<ListedCall, 'agentName' | 'also' | 'say' | 'why'>;
  limit?: string;
  recent?: boolean;
  recentIn?: SamplePlaces;
}

type Answers = { [Name in keyof typeof callMethods]?: (params: never) => unknown };

export function startDemoCalls(): void {
  const demo = readLocalJson('tamsel.demoCalls') as DemoCalls | undefined;
  if (!demo?.chat) return;
  demoCalls.value = true;
  const answers: Answers = answersFor(demo);
  const before = rpc.standIn;
  const standIn: StandIn = (method, params, ask) => {
    if (!method.startsWith('calls.')) return before?.(method, params, ask);
    return Promise.resolve(answers[method as keyof typeof callMethods]?.(params as never) ?? { ok: true });
  };
  rpc.standIn = standIn;
  if (demo.state) {
    applyCallState(sampleCall(demo.state, demo.chat, Date.now()));
    liveConversation.value = demo.chat;
    livePhase.value = 'speaking';
    // Whoever hangs up ends the sample.
    effect(() => {
      if (liveConversation.value === demo.chat) return;
      dropCallState('demo-call');
      void liveCalls.reload();
    });
  }
  // The screen may have asked for all this before.
  void liveCalls.reload();
  if (recentCallList.peek()) void reloadRecentCalls();
}

function answersFor({ chat, ring, limit, recent, recentIn = {} }: DemoCalls): Answers {
  const place = { conversationId: chat, rowId: 'demo' };
  const ringing: ListedCall[] = ring
    ? [{ ...place, callId: 'demo-ring', state: 'ringing', alert: 'display', until: Number.MAX_SAFE_INTEGER, ...ring }]
    : [];
  const running = () =>
    [...callStates.peek().values()].map(({ callId }): ListedCall => ({ ...place, callId, state: 'running' }));
  const setRoles = (ids: readonly string[], role: 'in' | 'listening' | 'out') =>
    change((call) => {
      const moved = { role, by: 'person', since: Date.now() };
      return { agents: call.agents.map((agent) => (ids.includes(agent.agentId) ? { ...agent, ...moved } : agent)) };
    });
  return {
    'calls.live': () => ({ calls: [...ringing, ...running()] }),
    'calls.peers': () => ({ me: '/device:pc', peers: [] }),
    'calls.state': () => callStates.peek().get('demo-call'),
    'calls.engines': () => ({ engines: sampleEngines(limit), auto: limit ? 'talker' : 'codex-live' }),
    'calls.recent': () => ({ calls: recent ? sampleRecentCalls(chat, Date.now(), recentIn) : [] }),
    'calls.resume': () => {
      change(({ agents }) => ({
        stop: undefined,
        agents: agents.map((agent) => (agent.held ? { ...agent, held: false, working: true } : agent)),
      }));
      return { resumed: [] };
    },
    'calls.role': ({ agentId, role }: { agentId: string; role: 'in' }) => setRoles([agentId], role),
    'calls.invite': ({ agents = [] }: { agents?: string[] }) => {
      setRoles(agents, 'in');
      return { added: agents, knocked: [], ringing: [], refused: [] };
    },
    'calls.floorTap': ({ agentId, op }: { agentId: string; op: 'grant' | 'dismiss' }) =>
      change(({ floor = { queue: [], aiChain: 0 } }) => {
        const wish = floor.queue.find((one) => one.agentId === agentId);
        const queue = floor.queue.filter((one) => one !== wish);
        const tapped = wish && { ...wish, why: 'tap' as const, at: Date.now() };
        const kept = floor.next?.agentId === agentId ? undefined : floor.next;
        return { floor: { ...floor, queue, next: op === 'grant' ? tapped : kept } };
      }),
  };
}

function change(changes: (call: LiveCallState) => Partial<LiveCallState>): LiveCallState | undefined {
  const call = callStates.peek().get('demo-call');
  if (call) applyCallState({ ...call, ...changes(call), seq: call.seq + 1 });
  return callStates.peek().get('demo-call');
}
