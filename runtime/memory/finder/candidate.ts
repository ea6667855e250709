import type { Agent } from '../../../common/records/agent.ts';

export const candidateKinds = [
  'main-skill',
  'product-skill',
  'note',
  'reference',
  'document',
  'secret',
  'public-skill',
] as const;

export type CandidateKind = (typeof candidateKinds)[number];

/** How far an agent may rely on a text, the furthest first. */
export const authorities = ['skill', 'document', 'hint'] as const;

type Authority = (typeof authorities)[number];

/** A text that could help with a job, without the text itself. */
export interface KnowledgeCandidate {
  /** "skill:", "note:", "cat:", "secret:" or "library:", and the source's own id. */
  id: string;
  kind: CandidateKind;
  authority: Authority;
  title: string;
  /** Where it lives. */
  route: string;
  /** Changes whenever the text does. */
  version: string;
  score: number;
  /** How many of the query's words a note holds. */
  words?: number;
  /** Reasons, joined with " · ". */
  why: string;
  origin: string;
  description?: string;
  /** Of a secret. */
  handles?: string;
  /** Of an opened page, counted from 1. */
  lines?: { from: number; to: number };
}

/** How well a text fits. */
export interface Fit {
  score: number;
  words?: number;
  reasons: string[];
}

export const openedFit: Fit = { score: 1, reasons: ['opened'] };

/** For whom the finder searches. */
export interface FinderContext {
  agent: Agent;
  /** Its turn, which may be for colleagues. */
  runId?: string;
  conversationId?: string;
  /** The key of the mode. */
  mode?: string;
}

export const kindLabels: Record<CandidateKind, string> = {
  'main-skill': 'my skill',
  'product-skill': 'skill',
  note: 'memory note',
  reference: 'reference',
  document: 'document',
  secret: 'secret',
  'public-skill': "public skill (a stranger's text)",
};

export const authorityLabels: Record<Authority, string> = {
  skill: 'skill: how I work once I load it',
  document: 'document: data I weigh',
  hint: 'hint: I check it before relying on it',
};

export function shortVersion(sha256: string): string {
  return sha256.slice(0, 12);
}
