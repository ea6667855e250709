/** Whether the whole text fits the pattern, in which each "*" stands for any characters. It takes no more than one scan back for each "*". */
export function globMatch(pattern: string, text: string): boolean {
  let [at, in_] = [0, 0];
  let star = -1;
  let taken = 0;
  while (in_ < text.length) {
    if (pattern[at] === '*') {
      star = at++;
      taken = in_;
    } else if (pattern[at] === text[in_]) {
      at++;
      in_++;
    } else if (star >= 0) {
      at = star + 1;
      in_ = ++taken;
    } else {
      return false;
    }
  }
  return /^\**$/.test(pattern.slice(at));
}
