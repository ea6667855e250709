import { appText } from '../mcp-response.ts';

/** One line of an app's words; nothing when none are left. */
export function cleanLabel(value: unknown, max: number): string | undefined {
  return cleanWith(value, max, /[\u0000-\u001f\u007f]/g, ' ');
}

/** Keeps tabs and line feeds. */
export function cleanProse(value: unknown, max: number): string | undefined {
  return cleanWith(value, max, /[\u0000-\u0008\u000b-\u001f\u007f]/g, '');
}

function cleanWith(value: unknown, max: number, unwanted: RegExp, inPlace: string): string | undefined {
  return typeof value === 'string' ? appText(value.replace(unwanted, inPlace).trim(), max) || undefined : undefined;
}
