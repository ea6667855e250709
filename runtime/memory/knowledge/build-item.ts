import { clamp } from '../../../common/clamp.ts';
import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { humanId, newId } from '../../../common/ids.ts';
import type { KnowledgeItem, KnowledgeScope } from '../../../common/records/knowledge.ts';
import { asKnowledgeKind, defaultConfidence, knowledgeScopes } from '../../../common/records/knowledge.ts';
import { stringList } from '../../../common/text/front-matter.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { normalizeScopeId } from '../folder/scopes.ts';

type Optional = 'id' | 'scopeId' | 'tags' | 'source' | 'confidence' | 'pinned' | 'validFrom' | 'validTo';

export interface NewKnowledge
  extends Pick<KnowledgeItem, 'title' | 'body' | 'createdBy'>,
    Partial<Pick<KnowledgeItem, Optional>> {
  scope: string;
  kind?: string;
}

type Redact = (text: string) => string;

const scopeIdHints: Partial<Record<KnowledgeScope, string>> = {
  website: ": the site's host (e.g. example.com) or a page URL.",
  app: ": the app's process name (e.g. excel).",
};

export function buildItem(input: NewKnowledge & { supersedes?: string }, now: number, redact: Redact): KnowledgeItem {
  const { title, body } = titleAndBody(input, redact);
  const scope =
    knowledgeScopes.find((name) => name === input.scope) ?? throwBadRequest(`Unknown knowledge scope: ${input.scope}.`);
  const kind = asKnowledgeKind(input.kind ?? 'note') ?? throwBadRequest(`Unknown knowledge kind: ${input.kind}.`);
  const source = input.source ?? { kind: input.createdBy === humanId ? 'user' : 'agent', trusted: true };
  return dropUndefined({
    id: input.id ?? newId('kn'),
    scope,
    scopeId: scope === 'global' ? undefined : scopeIdOf(scope, input),
    kind,
    title,
    body,
    tags: [...new Set(stringList(input.tags).map(redact))],
    source: dropUndefined({ ...source, ref: source.ref && redact(source.ref) }),
    confidence: clamp(input.confidence ?? defaultConfidence, 0, 1),
    pinned: input.pinned ?? false,
    validFrom: input.validFrom,
    validTo: input.validTo,
    recordedAt: now,
    supersedes: input.supersedes,
    createdBy: input.createdBy,
    uses: 0,
  } satisfies EachField<Omit<KnowledgeItem, 'description' | 'expiredAt' | 'lastUsedAt'>>);
}

export function titleAndBody(given: { title: string; body: string }, redact: Redact): { title: string; body: string } {
  const [title, body] = [storedText(given.title, redact), storedText(given.body, redact)];
  return title && body ? { title, body } : throwBadRequest('Knowledge needs a title and a body.');
}

/** A text as it will read back from its file. */
export function storedText(text: string, redact: Redact): string {
  return normalizeText(redact(text.trim())).trim();
}

function scopeIdOf(scope: KnowledgeScope, { scopeId, supersedes }: { scopeId?: string; supersedes?: string }): string {
  const id = normalizeScopeId(scope, scopeId) ?? (supersedes && scopeId);
  return id || throwBadRequest(`Scope '${scope}' needs a scopeId${scopeIdHints[scope] ?? '.'}`);
}
