import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { bytesFrom } from '../../media/store/file-pieces.ts';
import type { Services } from '../../services.ts';
import type { PieceServer } from '../files/pieces/file-piece-servers.ts';
import { otherHomes } from '../moves/home-pcs.ts';
import type { BrowserStates } from './browser-states.ts';

const heldMs = 30 * secondMs;

/** Gives an agent's browser state to the PCs that it works on, and to no other. */
export function stateServer(services: Pick<Services, 'agents' | 'pcs'>, states: BrowserStates): PieceServer {
  // One pull asks for many pieces of a state, which is opened once for all of them.
  let held: { name: string; bytes: Buffer } | undefined;
  let timer: NodeJS.Timeout | undefined;

  return {
    async piece({ agentId, sha, offset }, caller) {
      if (typeof agentId !== 'string' || !otherHomes(services, agentId).includes(caller)) {
        const text = 'A browser state travels only between the devices its agent is at home on.';
        throw new OstrelError('forbidden', text);
      }
      if (typeof sha !== 'string' || typeof offset !== 'number') throwBadRequest('Unknown browser state piece.');
      const name = `${agentId}/${sha}`;
      if (held?.name !== name) {
        const text = await states.textOf(agentId, asText(sha));
        if (text === undefined) throw new OstrelError('not_found', 'That state is not here.');
        held = { name, bytes: Buffer.from(text) };
        clearTimeout(timer);
        timer = setTimeout(() => (held = undefined), heldMs).unref();
      }
      return bytesFrom(held.bytes, offset);
    },
    now: (agentId) => states.keepNow(agentId),
  };
}
