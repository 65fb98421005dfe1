/**
 * Why a skill or a plug-in was not installed. Agents and programs read these too, so the main process always says the
 * Portuguese words; a screen in English puts their twins in place.
 */
const FAILURES = {
  noSkillFile: ['pasta não contém SKILL.md', 'the folder has no SKILL.md, or an empty one'],
  skillUnreadable: ['falha ao ler a skill instalada', 'the installed skill cannot be read'],
  unknownLink: [
    'link não reconhecido (use owner/repo do GitHub, URL de repo ou .zip)',
    "link not recognised (use GitHub's owner/repo, a repository's address or a .zip)",
  ],
  subfolderOutside: ['a subpasta fica fora do repositório: ', 'the subfolder lies outside the repository: '],
  noSuchPath: ['caminho não existe: ', 'the path does not exist: '],
  unknownUpload: [
    'upload precisa ser uma pasta com SKILL.md ou um arquivo .zip',
    'choose a folder with SKILL.md, or a .zip file',
  ],
  severalSkills: [
    'a fonte tem várias skills; diga o nome de uma: ',
    'the source holds several skills; name one of them: ',
  ],
  skillTaken: ['já existe outra skill com este nome, e ela fica: ', 'another skill has this name, and stays: '],
  skillTwice: ['a fonte tem outra skill com este nome: ', 'the source has another skill with this name: '],
  noSkillFound: ['nenhum SKILL.md encontrado na fonte', 'no SKILL.md found in the source'],
  noFolder: ['pasta não encontrada: ', 'folder not found: '],
  noArchive: ['arquivo zip não encontrado: ', 'zip file not found: '],
  badArchive: ['falha ao extrair o zip (unzip ausente ou arquivo inválido): ', 'the zip file cannot be unpacked: '],
  git: [
    'git clone falhou (git ausente ou repositório inacessível): ',
    'git clone failed (git is missing, or the repository cannot be reached): ',
  ],
  npm: [
    'npm install falhou (npm ausente ou pacote não encontrado): ',
    'npm install failed (npm is missing, or the package was not found): ',
  ],
  noManifest: ['nenhum evu.plugin.json encontrado em ', 'no evu.plugin.json found in '],
  manifestNotJson: ['evu.plugin.json não é JSON válido: ', 'evu.plugin.json is not valid JSON: '],
  badRef: ['ref inválido: ', 'invalid ref: '],
  declaredVersion: ['o manifesto declara a versão ', 'the manifest declares version '],
  approvedVersion: [', mas o marketplace aprovou ', ', but the marketplace approved '],
  idTaken: ['Já existe um plugin com este id: ', 'A plugin with this id is installed: '],
  newcomer: ['\nO novo: ', '\nThe new one: '],
  askedInApp: [
    '\nPara atualizá-lo, importe o novo no app, em Plugins, e confirme ali que é o mesmo.',
    '\nTo update it, import the new one in the app, under Plugins, and confirm there that it is the same.',
  ],
  badManifest: ['manifesto inválido: ', 'invalid manifest: '],
} as const;

export const installFailure = (reason: keyof typeof FAILURES, detail = ''): string => FAILURES[reason][0] + detail;

export const installFailureInEnglish = (message: string): string =>
  Object.values(FAILURES).reduce((text, [portuguese, english]) => text.replaceAll(portuguese, english), message);
