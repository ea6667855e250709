import { anyProgram, type Sight } from '../../../common/desktop/closed-places.ts';
import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { ownProgram } from '../../../common/desktop/own-page.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';
import { verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { askedOf } from '../tools/asked-windows.ts';

type Program = Pick<WindowRecord, 'process' | 'app'>;

export const everything: Sight = () => true;

/** In Secure mode an agent sees the programs that the person opened to it, and never our own windows. */
export function sightOf(context: ToolContext): Sight {
  return context.services.security.current().mode === 'secure' ? (window) => mayRead(context, window) : everything;
}

/** For a look outside any turn: what the settings open to every agent. */
export function settledSight({ security }: Pick<Services, 'security'>): Sight {
  if (security.current().mode !== 'secure') return everything;
  return (window) =>
    security.check({ agentId: '', runId: undefined, capability: 'computer', app: programOf(window) }) === 'open';
}

/**
 * Whether the agent may read this window: its program is open to it, or the person was asked about it. Which window a
 * step will find in front, or under a title, nobody knows before.
 */
export function mayRead(context: ToolContext, window: Program): boolean {
  const program = programOf(window);
  const verdict = verdictFor(context, { capability: 'computer', app: program });
  if (verdict !== 'ask') return verdict === 'open';
  const { apps = [], onScreen = [] } = askedOf(context) ?? {};
  const named = apps.length > 0 ? apps : onScreen;
  return named.includes(program) || context.services.security.programsOfTurn(context.runId).includes(appKey(program));
}

/** As agents are told of it: a title may say as much as a look inside. */
export function toldWindow(context: ToolContext, window: WindowRecord): WindowRecord {
  return sightOf(context)(window) ? window : { ...window, title: '' };
}

function programOf({ process, app }: Program): string {
  return app ? ownProgram : process || anyProgram;
}
