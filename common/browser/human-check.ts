const titles =
  /^(just a moment|attention required!? \| cloudflare|verify you are human|ein moment bitte|nur einen moment)/i;
const addresses =
  /\/\/challenges\.cloudflare\.com\/|\/cdn-cgi\/challenge-platform\/|\/\/([\w-]+\.)*captcha-delivery\.com\//i;
const human = "verify (that )?you('|’)?( a)?re a? ?human";
const robot = "i('|’)?( a)?m not a robot";
const controls = new RegExp(
  `recaptcha|hcaptcha|cloudflare security challenge|${robot}|${human}|press (and|&) hold`,
  'i',
);
const words = new RegExp(
  [
    human,
    robot,
    'are you a robot\\?',
    'checking if the site connection is secure',
    'checking your browser before accessing',
    'ich bin kein roboter',
    'bestätigen sie, dass sie ein mensch sind',
    'sicherheitsüberprüfung wird durchgeführt',
    'dass sie kein bot sind',
    'problem with verification',
  ].join('|'),
  'i',
);

/** Whether the page wants proof that a person sits before it. */
export function isHumanCheckPage({ url, title, snapshot }: { url: string; title: string; snapshot: string }): boolean {
  if (titles.test(title.trim()) || addresses.test(url)) return true;
  return snapshot.split('\n').some((line) => {
    const role = /^\s*- '?([a-z]+)/.exec(line)?.[1] ?? '';
    if (['iframe', 'checkbox', 'button'].includes(role)) return controls.test(line);
    return ['heading', 'text', 'paragraph', 'generic'].includes(role) && words.test(line);
  });
}
