// Files that programs obey though nobody names them: coding agents, shells, editors, version control, package managers,
// interpreters, builds, tests, and what publishes a project elsewhere. In a name "*" stands for any letters, "?" for one and
// "[-_]" for one of these; one that ends with "/" is a folder's, with all that lies in it. Git's own folder is no file here:
// to write there counts as a command.

import { plainName } from '../../../machine/files/real-path.ts';
import { steeringPlaces } from '../steering-places.ts';

const obeyed = `
  mcp.json
  .envrc .direnv/ mise.toml .mise* .tool-versions .profile .login .logout .inputrc .bash* .zsh* .zprofile .zlog* .kshrc
  .*cshrc config.fish *profile.ps1 .screenrc .tmux.conf .xinitrc .xprofile .xsession*
  .vscode/ .idea/ .run/ .fleet/ .zed/ .vs/ .devcontainer/ .devcontainer.json .theia/ *.code-workspace *.sublime-project
  .vim/ .*vimrc .exrc .nvim.lua .dir-locals*.el .emacs .emacs.d/ .gdbinit .lldbinit
  .gitmodules .gitconfig .gitattributes .husky/ .githooks/ .git-hooks/ .*lefthook* lefthook*.y*ml lefthook*.toml
  lefthook*.json .pre-commit-*.y*ml .overcommit.yml .hg/ .hgrc .svn/ .jj/ .simple-git-hooks.* .lintstagedrc*
  .npmrc .yarnrc* .yarn/ .pnpmfile.* bunfig.toml .pip/ pip.conf pip.ini .pypirc .condarc .bundle/ .gemrc .cargo/ .mvn/
  .gradle/ nuget.config
  sitecustomize.py usercustomize.py .pythonrc* .pythonstartup .irbrc .pryrc .rspec .Rprofile .Renviron .RData .node_repl*
  package.json package-lock.json npm-shrinkwrap.json yarn.lock pnpm-lock.yaml pnpm-workspace.yaml bun.lock* deno.json*
  deno.lock jsr.json composer.json composer.lock requirements.txt requirements[-_]*.txt *[-_]requirements.txt
  constraints.txt setup.py setup.cfg pyproject.toml Pipfile* poetry.lock uv.lock uv.toml pdm.lock environment.y*ml Gemfile*
  gems.rb gems.locked *.gemspec Cargo.toml Cargo.lock go.mod go.sum go.work mix.exs mix.lock rebar.config pubspec.* Podfile*
  *.podspec Package.swift Package.resolved Cartfile* *.cabal stack.yaml deps.edn project.clj packages.config
  packages.lock.json conanfile.* vcpkg*.json *.nix flake.lock Brewfile node_modules/ site-packages/ .venv/ __pycache__/
  Makefile Makefile.* GNUmakefile BSDmakefile *.mk *.mak CMakeLists.txt CMake*Presets.json *.cmake meson.build
  meson_options.txt meson.options configure configure.ac justfile .justfile Taskfile*.y*ml Rakefile* *.rake SConstruct
  SConscript wscript BUILD BUILD.bazel WORKSPACE WORKSPACE.b* MODULE.bazel *.bzl .bazelrc .buckconfig BUCK build.rs
  build.zig* pom.xml build.xml ivy.xml nuget.xml *.gradle *.gradle.kts gradle.properties gradlew* gradle-wrapper.* mvnw*
  *.sbt build.sc build.properties *.csproj *.fsproj *.vbproj *.vcxproj *.proj *.props *.targets *.sln *.slnx global.json
  *.xcodeproj/ *.xcconfig *.config.js *.config.?js *.config.ts *.config.?ts *.conf.js *.conf.ts Gruntfile.* gulpfile.*
  Jakefile* tsconfig*.json jsconfig*.json angular.json nx.json project.json turbo.json lerna.json rush.json .*rc.js .*rc.?js
  .*rc.ts .babelrc* .eslintrc* .prettierrc* .stylelintrc* .postcssrc* .swcrc .parcelrc .env .env.*
  conftest.py pytest.ini .pytest.ini tox.ini noxfile.py phpunit*.xml* .mocharc* .nycrc* .taprc vitest.workspace.*
  vitest.setup.* jest.setup.* setupTests.* cypress.json spec_helper.rb rails_helper.rb test_helper.rb
  .github/ .gitlab/ .gitlab-ci*.yml .circleci/ .buildkite/ .ci/ .forgejo/ .gitea/ .woodpecker/ .woodpecker*.y*ml .drone.y*ml
  .travis.yml Jenkinsfile* azure-pipelines*.y*ml bitbucket-pipelines.yml appveyor.yml .appveyor.yml cloudbuild.y*ml
  buildspec*.y*ml .cirrus.yml Dockerfile* *.dockerfile Containerfile* .dockerignore compose*.y*ml docker-compose*.y*ml
  docker-bake.* Vagrantfile Tiltfile skaffold.y*ml Earthfile Procfile* netlify.toml vercel.json firebase.json wrangler.*
  fly.toml render.yaml app.yaml dependabot.yml
`;

/** `route` has "/" between its names, from the folder in which programs start. */
export function isObeyedFile(route: string): boolean {
  return pattern.test(`/${route.split('/').map(plainName).join('/')}`);
}

const places = [...steeringPlaces.flatMap((place) => [place, `${place}/`]), ...obeyed.trim().split(/\s+/)];
const pattern = new RegExp(`/(?:${places.map(patternOf).join('|')})`, 'i');

function patternOf(name: string): string {
  const letters = name.replace(/[.+]/g, '\\$&').replace(/\*/g, '[^/]*').replace(/\?/g, '[^/]');
  return name.endsWith('/') ? letters : `${letters}$`;
}
