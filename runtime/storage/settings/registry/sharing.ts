import { toggle } from './builders.ts';
import type { SectionDefinition } from './definitions.ts';

export const library: SectionDefinition = {
  key: 'library',
  title: 'Public library – skills shared among all who use Tamsel',
  optional: true,
  keys: [toggle('publish', 'Your agents may publish skills in the public library', true)],
};

export const feedback: SectionDefinition = {
  key: 'feedback',
  title: "Feedback – reports to Tamsel's maker",
  keys: [toggle('includeDiagnostics', 'Add technical details about the app to the feedback you send', false)],
};

export const usage: SectionDefinition = {
  key: 'usage',
  title: "Usage count – for Tamsel's maker",
  optional: true,
  keys: [
    toggle(
      'count',
      'Count, anonymously and at most once an hour, that Tamsel is in use on this PC; nothing that tells who or what is sent',
      true,
    ),
  ],
};
