import { join } from 'node:path';
import { ownProgram } from '../../common/desktop/own-page.ts';
import { allowedWebDomains, feedbackChoice, otherPcsPermission } from '../../common/security/effective-security.ts';
import { appKey, type GateCapability, type SecuritySettings } from '../../common/security/security-settings.ts';
import { domainAllowed } from '../../common/web-hosts.ts';
import { plainName, realPathReadings, realPathWithin, resolveRealPath } from '../../machine/files/real-path.ts';
import { dataEntries } from '../storage/data-entries.ts';
import { agentPlaces, type GatePlaces, isSetupPath } from './agent-places.ts';
import type { GateStep } from './gate/gate-request.ts';

export const verdictRanks = { open: 0, ask: 1, closed: 2 } as const;

export type VerdictLevel = keyof typeof verdictRanks;

export interface Verdict {
  verdict: VerdictLevel;
  /** What it was decided under: a write into the app's own files counts as "setup". */
  capability: GateCapability;
  why?: 'money' | 'security' | 'own-window' | 'feedback' | 'colleague' | 'there';
}

/** What is held back where a step began, or from its agent as a guest. */
export type HeldThere = Partial<Record<GateCapability, VerdictLevel>>;

/**
 * What a verdict goes by. It has no mode: where nothing is allowed but all can be asked about, as in others' turns, somebody
 * would read "trust" there.
 */
export interface Rights extends Omit<SecuritySettings, 'mode'> {
  /** Secure mode closes some steps altogether, which are asked about elsewhere. */
  isSecure: boolean;
}

export function rightsOf({ mode, ...section }: SecuritySettings): Rights {
  return { ...section, isSecure: mode !== 'trust' };
}

const levels = { yes: 'open', ask: 'ask', no: 'closed' } as const;

/** What these rights say to a step. A path that can mean two places gets the stricter verdict. */
export function securityVerdict(security: Rights, places: GatePlaces, step: GateStep): Verdict {
  const readings = step.path ? realPathReadings(step.path, places.workspace) : [undefined];
  return readings
    .map((path) => verdictAt(security, places, { ...step, path }))
    .reduce((strictest, next) => (verdictRanks[next.verdict] > verdictRanks[strictest.verdict] ? next : strictest));
}

/** The step's path is real. */
function verdictAt(security: Rights, places: GatePlaces, step: GateStep): Verdict {
  const { agentId, capability, path } = step;
  const { isSecure } = security;
  const openIf = (open: boolean, under = capability): Verdict => ({
    verdict: open ? 'open' : 'ask',
    capability: under,
  });
  const closed = (why: Verdict['why'], under = capability): Verdict => ({ verdict: 'closed', capability: under, why });
  const liesIn = (folders: string[]) =>
    path !== undefined && folders.some((folder) => realPathWithin(resolveRealPath(folder), path));

  if (capability === 'money') {
    const known = step.tool && places.toolCost?.(step.tool);
    if (known === 'nothing') return openIf(true);
    // Money is not spent there, but only the person can say whether this would.
    if (isSecure) return step.unsure && known !== 'money' ? openIf(false) : closed('money');
    return openIf(security.money === 'yes');
  }
  if (isSecure && capability !== 'read' && liesIn([join(places.data, dataEntries.security)])) {
    return closed('security', 'setup');
  }
  switch (capability) {
    case 'write':
      // What lies there runs: git's settings and hooks, and the programs of connected apps.
      if (path && security.commands !== 'yes' && (liesInGitFolder(path) || liesIn(places.programs?.() ?? []))) {
        return openIf(false, 'commands');
      }
      if (path && isSetupPath(places, agentId, path)) return openIf(security.setup === 'yes', 'setup');
      return openIf(
        security.write === 'all' || liesIn([...agentPlaces(places, agentId).write, ...security.writeFolders]),
      );
    case 'read':
      return openIf(
        !path || security.read === 'all' || liesIn([...agentPlaces(places, agentId).read, ...security.readFolders]),
      );
    case 'computer': {
      const app = appKey(step.app ?? '');
      if (isSecure && app && (app === places.ownApp || app === ownProgram)) return closed('own-window');
      if (security.computer !== 'chosen') return openIf(security.computer === 'yes');
      return openIf(!app || security.computerApps.map(appKey).includes(app));
    }
    case 'web':
      if (step.connector && places.mayTell?.(step.connector)) return openIf(true);
      if (security.web !== 'chosen') return openIf(security.web === 'yes');
      return openIf(step.web !== undefined || domainAllowed(allowedWebDomains(security), step.site ?? ''));
    case 'otherPcs':
      return { verdict: levels[otherPcsPermission(security)], capability };
    case 'feedback': {
      const permission = isSecure ? 'no' : feedbackChoice(security);
      return permission === 'no' ? closed('feedback') : openIf(permission === 'yes');
    }
    default:
      return openIf(security[capability] === 'yes');
  }
}

/** Whether any part of the path is `.git`, in any spelling that a disk may take for it. */
function liesInGitFolder(path: string): boolean {
  return path.split(/[\\/]/).some((name) => /^(?:\.git|git~\d+)$/i.test(plainName(name)));
}
