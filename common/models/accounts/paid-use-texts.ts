export const paidUseCauseTexts = {
  pay_per_use: 'is billed per use',
  extra_usage: 'has used up its included quota and could run on paid extra usage',
  extra_usage_unverified: 'has no current reading with included quota left, so paid extra usage cannot be ruled out',
  unclassified: 'has no known billing and counts as paid',
};

export type PaidUseCause = keyof typeof paidUseCauseTexts;

export const paidUseAdvice = [
  'To avoid all paid extra usage, turn off Usage credits at claude.ai → Settings → Usage (web only).',
  'For ChatGPT/Codex, turn off auto-reload and buy no credits in Settings → Usage (Usage & Billing in Codex); existing credits are used automatically after the plan allowance.',
  'Business/Enterprise admins can set the overage limit to 0 in Admin Console → Billing.',
].join(' ');

export const paidUseHint = 'It goes on when settings.json routing.allowPaidFallback is true.';

export function paidUseOffText(text: string): string {
  return `Paid use is off (paid_fallback_off): ${text}`;
}

/** The refusal of a single step that would cost money. */
export function paidStepRefusalText(text: string): string {
  return `${paidUseOffText(text)}, so it cannot run under the current paid-use setting. ${paidUseHint}`;
}

/** Why a model cannot run, from the causes of the accounts that were held back. */
export function paidOnlyText(causes: readonly PaidUseCause[]): string {
  if (causes.every((cause) => cause === 'pay_per_use')) return 'only a pay-per-use key runs it';
  if (causes.every((cause) => cause === 'extra_usage')) return 'only paid extra usage would run it';
  return causes.includes('extra_usage_unverified')
    ? 'no eligible plan reports included quota left, or its key can also spend paid credits'
    : 'only paid use would run it';
}
