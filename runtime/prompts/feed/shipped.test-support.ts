import { join } from 'node:path';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { PromptTexts } from '../texts/prompt-texts.ts';
import { TextFeed } from './text-feed.ts';

/** A company whose app ships only what the test gives it. `ship` is an update of the app. */
export async function companyWithShippedTexts() {
  const company = await testCompany();
  const { services } = company;
  services.paths = { ...services.paths, resources: tempFolder() };
  const ship = (files: Record<string, string>) => {
    for (const [path, text] of Object.entries(files)) writeFileAtomic(join(services.paths.resources, path), text);
    services.texts = new TextFeed(services, '1.2.0');
    services.promptTexts = new PromptTexts(services);
  };
  return { ...company, ship };
}
