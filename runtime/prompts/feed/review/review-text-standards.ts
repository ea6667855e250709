import { join } from 'node:path';
import { agentRole } from '../../../../common/org/agent-role.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { cleanPromptText } from '../../texts/clean-prompt-text.ts';
import { offerToLead } from './offer-to-lead.ts';
import { portSplitStandards } from './port-split-standards.ts';
import type { ReviewedText } from './reviewed-texts.ts';
import { reviewedTexts, teamStandardPath } from './reviewed-texts.ts';
import type { StoredStandard } from './stored-standard.ts';
import { storedSplitStandard, storedStandard, storeStandard } from './stored-standard.ts';
import { tellAgentsWithOwnCopy } from './tell-agents.ts';
import { readOwnCopy } from './text-copies.ts';

const newStandardAuthor = {
  kind: 'other',
  name: 'A new Tamsel standard (the copy said what the old one said)',
} as const;

/**
 * Looks for standards that changed since the company last saw them. A copy that only repeated the old standard
 * follows the new one; whoever changed a copy is woken to decide, and the copy is left alone.
 */
export function reviewTextStandards(services: Services): void {
  const { db, log, promptTexts } = services;
  portSplitStandards(services);
  // One commit for all: the first start stores some forty texts.
  db.tx(() => {
    for (const reviewed of reviewedTexts) {
      guarded(log, 'text standard not reviewed', () => db.tx(() => review(services, reviewed)), {
        text: reviewed.path,
      });
    }
  });
  promptTexts.invalidate();
}

function review(services: Services, reviewed: ReviewedText): void {
  const { path } = reviewed;
  const standard = services.texts.standard(path);
  const text = cleanPromptText(standard?.text ?? '');
  if (!standard || !text) return;
  const stored = storedStandard(services, path);
  if (stored?.text === text && !stored.pendingFrom) return;

  if (stored || path === teamStandardPath) {
    const agents = services.agents.list();
    const known = (agent: Agent) => stored?.text ?? storedSplitStandard(services, agentRole(agent, agents));
    tellAgentsWithOwnCopy(services, reviewed, { ...standard, text }, known);
  }
  storeStandard(services, path, stored ? reviewCompanyCopy(services, reviewed, stored, text) : { text });
}

/** Gives what there is to remember of the standard from now on. */
function reviewCompanyCopy(
  services: Services,
  reviewed: ReviewedText,
  stored: StoredStandard,
  text: string,
): StoredStandard {
  const { offered, pendingFrom: base = stored.text } = stored;
  const file = join(services.paths.data, reviewed.copy);
  const own = readOwnCopy(file);
  if (!own || own === text) return { text, offered };
  if (own === base) {
    const { security } = reviewed;
    if (security) services.securityTexts.save(security.mode, security.topic, null, newStandardAuthor);
    else writeFileAtomic(file, `${text}\n`, services.rootWatcher);
    return { text, offered };
  }
  const hash = sha256Hex(text);
  if (base === text || offered === hash) return { text, offered };
  return offerToLead(services, reviewed, base, text) ? { text, offered: hash } : { text, offered, pendingFrom: base };
}
