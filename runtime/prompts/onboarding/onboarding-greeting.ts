import { securitySettings } from '../../../common/settings/section-readers.ts';
import { cutText, cutTrimmed, firstChars } from '../../../common/text/cut-text.ts';
import { languageName } from '../../../common/text/language-name.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { renderTemplate, type TemplateValues } from '../texts/render-template.ts';

const fallbackGreeting = "Hi{{#name}} {{name}}{{/name}}, I'm your Manager. What should I do first?";
const translatedInto = ['de', 'fr', 'es'];
const maxChars = 3800;

/** The first exchange of a new company: the person's opening line (may be empty) and the Manager's answer. */
export function onboardingGreeting(services: Services): { start: string; answer: string } {
  const template = onboardingText(services) || fallbackGreeting;
  const values = greetingValues(services);
  const answer = bounded(renderTemplate(template, values));
  const start = bounded(renderTemplate(template, { ...values, start: 'yes' }));
  return { start: start === answer ? '' : start, answer };
}

/** What the Manager offers after the company's first real answer; empty when the text has no such piece. */
export function firstAnswerCards(services: Services): string {
  const template = onboardingText(services);
  if (!template.includes('{{#cards}}')) return '';
  const values = { ...languageFlag(services.settings.get().profile.language), cards: 'yes' };
  return firstChars(renderTemplate(template, values), maxChars);
}

function onboardingText({ promptTexts, log }: Services): string {
  return guarded(log, 'onboarding prompt unreadable', () => promptTexts.text('onboarding')) ?? '';
}

function languageFlag(language: string): TemplateValues {
  const spoken = translatedInto.find((code) => code === language.toLowerCase().split(/[-_]/)[0]) ?? 'en';
  return { [`lang_${spoken}`]: 'yes' };
}

function greetingValues({ settings }: Pick<Services, 'settings'>): TemplateValues {
  const current = settings.get();
  const { name, company, language } = current.profile;
  return {
    name: cutText(name.trim(), 80),
    company: cutText(company.trim(), 120),
    language: languageName(language),
    secure: securitySettings(current).mode === 'secure' ? 'yes' : '',
    ...languageFlag(language),
  };
}

function bounded(text: string): string {
  return cutTrimmed(text, maxChars);
}
