import { capitalized } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';

/** "ai-image-prompts" gives "AI image prompts". */
export function skillLabel(name: string): string {
  return capitalized(presentTexts(name.split('-')).join(' ')).replace(/\bai\b/gi, 'AI') || name;
}
