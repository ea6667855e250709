/** As programs of Windows take their command line apart: a backslash counts as one only before a quote. */
export function windowsArgs(args: readonly string[]): string {
  return args.map((arg) => `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`).join(' ');
}
