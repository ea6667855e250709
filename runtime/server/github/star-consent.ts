import type { Services } from '../../services.ts';

/** The person's answer, kept so that it is acted on once. */
interface StarConsent {
  answer: 'yes' | 'no';
  at: number;
  taskId: string;
  starredAt?: number;
  /** The repository's page was opened instead. */
  openedAt?: number;
}

export function readStarConsent({ kv }: Services): StarConsent | undefined {
  const consent = kv.get<StarConsent | null>('github', 'star-consent');
  return consent?.answer === 'yes' || consent?.answer === 'no' ? consent : undefined;
}

export function storeStarConsent({ kv, clock }: Services, consent: StarConsent): void {
  kv.set('github', 'star-consent', consent, clock.now());
}
