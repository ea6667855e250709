import { refuseNotBuilt } from '../../../not-built.ts';
import type { Services } from '../../../services.ts';

export type LeanPart = { type: 'input_text'; text: string } | { type: 'input_image'; image_url: string };
export async function leanFileParts(_services: Services, fileIds: string[], _budgetMs: number): Promise<LeanPart[]> {
  return fileIds.length > 0 ? refuseNotBuilt('files in a lean call') : [];
}
