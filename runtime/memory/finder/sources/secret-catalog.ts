import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { asLines, dotted } from '../../../../common/text/wording.ts';
import { onlyHandles, readsForOthers, type SecretReader } from '../../../org/agent-texts/secrets/asked-for.ts';
import { namedSecrets } from '../../../org/agent-texts/secrets/match-secrets.ts';
import { documentVersion, searchDocument } from '../../../org/agent-texts/secrets/search-document.ts';
import type { SecretEntry } from '../../../org/agent-texts/secrets/secret-entries.ts';
import { secretEntries } from '../../../org/agent-texts/secrets/secret-entries.ts';
import { openedDescriptionChars, secretHandleNote, secretLine } from '../../../org/agent-texts/secrets/secret-lines.ts';
import type { Services } from '../../../services.ts';
import type { Fit, KnowledgeCandidate } from '../candidate.ts';
import { openedFit } from '../candidate.ts';
import type { WholeText } from '../open-candidate.ts';
import type { QueryPlan } from '../query-plan.ts';
import { fitOf } from '../query-plan.ts';

// Only the catalog is read here: names and handles, never a value.

export function findSecretEntries(services: Services, reader: SecretReader, plan: QueryPlan): KnowledgeCandidate[] {
  return namedSecrets(services, reader, plan.query).flatMap(({ entry, exact, score }) => {
    const { label, description, tags = [], uses } = entry;
    const fit = fitOf(plan, asLines([label, description, ...tags]), exact ? 1 : score);
    if (!fit) return [];
    const reasons = presentTexts([...fit.reasons, exact && 'its id', uses > 0 && `used ${uses} times on this PC`]);
    return secretCandidate(services, entry, { ...fit, reasons });
  });
}

export function openSecretEntry(services: Services, reader: SecretReader, id: string): WholeText | undefined {
  const found = secretEntries(services).find((each) => each.id === id.replace(/^\/\//, ''));
  if (!found) return undefined;
  const entry = readsForOthers(services, reader) ? onlyHandles(found) : found;
  const candidate = secretCandidate(services, entry, openedFit);
  const line = secretLine({ ...entry, description: candidate.description }, entry.handles, openedDescriptionChars);
  return { candidate, text: `${line}\n\n${secretHandleNote()}` };
}

function secretCandidate({ secrets }: Services, entry: SecretEntry, { score, reasons }: Fit): KnowledgeCandidate {
  return {
    id: `secret:${entry.id}`,
    kind: 'secret',
    authority: 'document',
    title: secrets.redact(entry.label),
    description: entry.description && secrets.redact(entry.description),
    route: `secrets/${entry.route}.md`,
    version: documentVersion(searchDocument(entry)),
    score,
    why: dotted(reasons) || 'secret',
    origin: 'secrets catalog',
    handles: entry.handles ?? secretHandle(entry.id),
  };
}
