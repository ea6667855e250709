import { throwBadRequest } from '../../../common/errors.ts';
import type { TextEntry, TextFeedState } from '../../../common/records/text-entry.ts';
import { languageVariant, type PromptName, promptFileName } from '../../prompts/texts/prompt-names.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';
import { besideOthers, readPlainText, shippedFacts } from './text-entry.ts';

interface CompanyTextRow {
  id: string;
  name: PromptName;
  title: string;
}

const companyTextTable: CompanyTextRow[] = [
  { id: 'how', name: 'standard', title: "How I work – the team's standard" },
  { id: 'company-how', name: 'company-how', title: 'How we work here – your own lines' },
  { id: 'language', name: 'language', title: 'Language' },
];

/** Read from the files, not as the watcher last saw them. */
export const companyTexts: Handler<'texts.company'> = (_, { services }) => {
  services.promptTexts.invalidate();
  return companyTextTable.map((row) => companyTextEntry(services, row));
};

export const setCompanyText: Handler<'texts.setCompany'> = ({ id, text, over }, { services }) => {
  const row =
    companyTextTable.find((each) => each.id === id) ??
    throwBadRequest(
      'The company has its own copy of "how", "company-how" or "language"; the security texts are in Settings › Security.',
    );
  // The file may have been edited by hand just now.
  services.promptTexts.invalidate();
  const { text: stored, standard } = companyTextEntry(services, row);
  const plain = readPlainText(besideOthers(text, over, stored));
  services.promptTexts.saveCopy(row.name, plain === standard ? undefined : plain);
  return companyTextEntry(services, row);
};

function companyTextEntry(services: Services, { id, name, title }: CompanyTextRow): TextEntry {
  const { promptTexts, settings } = services;
  const variant = name === 'language' ? languageVariant(settings.get()) : undefined;
  const { text, level } = promptTexts.resolve(name, { variant });
  return {
    id,
    title,
    level,
    text,
    standard: promptTexts.standardText(name, variant),
    file: level === 'company' ? promptTexts.companyFile(name) : undefined,
    levels: ['company'],
    ...shippedFacts(services, `prompts/${promptFileName(name, variant)}`),
  };
}

export const getTextFeed: Handler<'texts.feed'> = (_, { services }) => textFeedState(services);

export const checkTextFeed: Handler<'texts.check'> = async (_, { services }) => {
  await services.texts.refresh('manual', { force: true });
  return textFeedState(services);
};

function textFeedState({ texts }: Services): TextFeedState {
  return { app: texts.appVersion, ...texts.status() };
}
