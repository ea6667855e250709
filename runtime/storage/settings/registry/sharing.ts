import { asBeforeUnless, section, staysUnless, toggle } from './builders.ts';

export const library = section({
  key: 'library',
  title: 'Public library – skills shared among all who use Tamsel',
  optional: true,
  keys: [
    toggle(
      'publish',
      asBeforeUnless('words', (value) => value === true),
      'Your agents may publish skills in the public library',
      true,
    ),
  ],
});

export const feedback = section({
  key: 'feedback',
  title: "Feedback – reports to Tamsel's maker",
  keys: [
    toggle(
      'includeDiagnostics',
      asBeforeUnless('words', (value) => value === true),
      'Add technical details about the app to the feedback you send',
      false,
    ),
  ],
});

export const usage = section({
  key: 'usage',
  title: "Usage count – for Tamsel's maker",
  optional: true,
  keys: [
    toggle(
      'count',
      staysUnless('words', (value) => value === true),
      'Count, anonymously and at most once an hour, that Tamsel is in use on this PC; nothing that tells who or what is sent',
      true,
    ),
  ],
});
