import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { humanId } from '../../../common/ids.ts';
import type { KnowledgeItem, KnowledgeSource } from '../../../common/records/knowledge.ts';
import { defaultConfidence, sourceKinds } from '../../../common/records/knowledge.ts';
import { noteId } from '../../storage/memory-paths.ts';
import { storedSource } from '../words/said-by.ts';
import type { MemoryNote } from './note-file.ts';
import { isPinnedPath, scopeOfPath } from './scopes.ts';

type OfVersions = 'expiredAt' | 'supersedes' | 'lastUsedAt';

export function noteItem(note: MemoryNote): KnowledgeItem {
  return dropUndefined({
    id: noteId(note.path),
    ...scopeOfPath(note.path),
    kind: note.kind ?? 'note',
    title: note.title,
    description: note.description || undefined,
    body: note.text,
    tags: note.tags ?? [],
    source: { ...sourceOf(note.source), trusted: !note.untrusted } satisfies EachField<Omit<KnowledgeSource, 'ref'>>,
    confidence: note.confidence ?? defaultConfidence,
    pinned: isPinnedPath(note.path),
    validFrom: note.validFrom,
    validTo: note.validTo,
    recordedAt: note.updated,
    createdBy: note.by ?? humanId,
    uses: 0,
  } satisfies EachField<Omit<KnowledgeItem, 'scopeId' | OfVersions>>);
}

export function itemNote(item: KnowledgeItem, updated: number): Omit<MemoryNote, 'path'> {
  const { title, kind, tags, source, validFrom, validTo, confidence } = item;
  return dropUndefined({
    title,
    kind,
    tags: tags.length > 0 ? tags : undefined,
    updated,
    source: storedSource(source.ref ? `${source.kind}:${source.ref}` : source.kind),
    text: item.body,
    validFrom,
    validTo,
    by: item.createdBy,
    confidence,
    untrusted: !source.trusted || undefined,
  } satisfies EachField<Omit<MemoryNote, 'path' | 'description' | 'extra'>>);
}

function sourceOf(text = ''): Pick<KnowledgeSource, 'kind' | 'ref'> {
  if (text === humanId) return { kind: 'user' };
  const kind = sourceKinds.find((name) => text === name || text.startsWith(`${name}:`));
  const ref = kind ? text.slice(kind.length + 1) : text;
  return dropUndefined({ kind: kind ?? 'agent', ref: ref || undefined });
}
