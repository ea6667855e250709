/**
 * Puts the new app into its place once the old one has ended, or the old one back, and opens whichever is there. The new
 * one is checked again: it may have lain where others write for days.
 */
export const swapScript = `pid=$1 old=$2 staged=$3 target=$4 previous=$5 failed=$6 version=$7 signer=$8; shift 8
staging=$(dirname "$staged")
open_app() {
  app=$1; shift
  if [ "$#" -gt 0 ]; then open -n "$app" --args --updated "$@"; else open "$app"; fi
}
is_ours() {
  codesign --verify --deep --strict "$staged" && codesign --verify --strict --test-requirement "=$signer" "$staged"
}
checks=0
while kill -0 "$pid" 2> /dev/null; do
  checks=$((checks + 1)); [ "$checks" -gt 600 ] && exit 3
  sleep 0.5
done
rm -rf "$previous"
if ! is_ours || ! mv "$old" "$previous"; then
  echo "$version" > "$failed"; rm -rf "$staging"
  open_app "$old" "$@"; exit 1
fi
if mv "$staged" "$target"; then
  rm -rf "$staging"
  open_app "$target" "$@"; exit 0
fi
echo "$version" > "$failed"
mv "$previous" "$old" && rm -rf "$staging"
open_app "$old" "$@"; exit 1
`;
