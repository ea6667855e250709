import type { Response } from 'playwright-core';

export function isChallengeResponse(response: Response | null): boolean {
  return /challenge/i.test(response?.headers()['cf-mitigated'] ?? '');
}
