import type { Account, UsageWindow } from '../../../common/records/account.ts';

/** A working OpenAI key, unless the fields say otherwise. */
export function anAccount(fields: Partial<Account> = {}): Account {
  const base = { id: 'acc_1', provider: 'openai', label: 'Work', auth: 'api_key', state: 'ok' } as const;
  return { ...base, priority: 0, enabled: true, detected: false, createdAt: 0, ...fields };
}

export function aWindow(name: string, usedPercent: number, resetsAt?: number): UsageWindow {
  return { name, windowMinutes: 300, usedPercent, resetsAt };
}
