const most = 20;

/** A page that asks again and again fills no log. */
export function limitedLines(log: (line: string) => void): (line: string) => void {
  let written = 0;
  return (line) => {
    if (written++ < most) log(line);
  };
}
