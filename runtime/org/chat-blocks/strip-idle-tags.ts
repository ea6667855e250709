const fenceLine = /^\s*`{3,}[^`]*$/;
// Group 1 is set for an inline code span, which stays.
const codeOrIdleTag = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|<idle\s*\/?>(?:\s*<\/idle>)?/gi;

/** Removes the marks with which an agent says that it has nothing to add. In code they are text. */
export function stripIdleTags(text: string): { text: string; idle: boolean } {
  if (!/<idle/i.test(text)) return { text, idle: false };
  let fenced = false;
  let idle = false;
  const lines = text.split('\n').flatMap((line) => {
    if (fenceLine.test(line)) fenced = !fenced;
    const stripped = fenced ? line : line.replace(codeOrIdleTag, (found, ticks) => (ticks ? found : ''));
    if (stripped === line) return line;
    idle = true;
    return stripped.trimEnd() || [];
  });
  return { text: idle ? lines.join('\n').trimEnd() : text, idle };
}
