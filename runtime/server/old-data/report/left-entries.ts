/** What an old folder may hold that is only named in the report, never copied. */
export const leftEntries = new Map([
  ['prompts', "your own versions of the AI texts (they would replace today's standard texts)"],
  ['modes', 'your own modes (tool names may have changed)'],
  ['security', 'your security texts and agreements with the AI'],
  ['connectors', 'connected apps and mailboxes (may hold tokens)'],
  ['pages', 'your own pages in the app'],
  ['accounts', 'model sign-ins (they do not work when copied: sign in again)'],
  ['blobs', 'stored files, pictures and recordings'],
  ['side-tabs.json', 'the tabs of your side pane'],
  ['browser-profiles', 'browser logins of the agents (sign in again)'],
]);
