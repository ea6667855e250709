const maxRead = 4000;
const looking =
  /^(?:ls|cat|head|tail|less|grep|rg|find|fd|date|pwd|cd|echo|printf|stat|file|wc|sort|du|df|ps|env|which|whoami|sleep|true|test|curl|ping|git (?:status|log|diff|show|branch|blame))\b/;

/** The same for a command that only writes or says something else. Nothing for one that looks: there are ever other ways to. */
export function commandDone(given: string): string | undefined {
  const text = given.slice(0, maxRead).trim();
  const command = /^\S*sh -l?c (['"])(.*)\1$/s.exec(text)?.[2] ?? text;
  const bare = command
    .replace(/\d?>(?:&\d|\s*\/dev\/null)/g, '')
    .replace(/<<-?\s*(['"]?)(\w+)\1([^\n]*)\n.*?\n\s*\2\b/gs, '<<$3')
    .replace(/"[^"]*"|'[^']*'/g, (quoted) => (/\s/.test(quoted) && !/\.\w{1,5}.$/.test(quoted) ? '""' : quoted));
  const looks = bare.split(/[|&;\n]+/).every((part) => !part.trim() || looking.test(part.trim()));
  return looks && !bare.includes('>') ? undefined : bare.replace(/\s+/g, ' ');
}
