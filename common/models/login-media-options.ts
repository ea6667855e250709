import type { ModelUse } from './model-uses.ts';

/** A use that is served through a command-line login. `value` is the login's provider. */
export interface LoginMediaOption {
  value: string;
  label: string;
  hint: string;
  source: string;
}

export const loginMediaOptions: Partial<Record<ModelUse, LoginMediaOption>> = {
  image: { value: 'codex', label: 'GPT Image', hint: 'On the ChatGPT plan', source: 'the ChatGPT plan' },
  stt: {
    value: 'antigravity',
    label: 'Gemini transcription',
    hint: 'On the Google Antigravity login',
    source: 'Google Antigravity',
  },
};

export function loginMediaOption(use: ModelUse, value: string): LoginMediaOption | undefined {
  const option = loginMediaOptions[use];
  return option?.value === value ? option : undefined;
}

export function loginMediaLabel({ label, hint }: LoginMediaOption): string {
  return `${label} ${hint.replace(/^On/, 'on')}`;
}
