import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import type { Data } from '@halvek/shared/ipc/channels/index';
import { Download, FileArchive, FileCode, Folder, Link, Upload } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { ListPage, type Outcome, OutcomeLine, RemoveButton, Tags, Warnings } from '../extensions/parts.tsx';
import { useInstall, useInstallerWords } from '../extensions/useInstall.ts';
import {
  Badge,
  Button,
  Centered,
  describedBy,
  Field,
  FIELD_CLASS,
  ipcMessage,
  MenuButton,
  MenuItem,
  Modal,
  Problem,
  RequestButton,
  useQuery,
} from '../kit/index.ts';
import { useText } from './texts.ts';

/** The person's skills: to read, to install and to remove. */
export function SkillsScreen() {
  const t = useText();
  const { data: skills, error, change } = useQuery('skills', () => evu.skills.list());
  const [viewing, setViewing] = useState<{ name: string; text: string } | null>(null);
  const reload = async () => change(await evu.skills.list());

  const view = async ({ id, name }: InstalledSkill) => {
    const { content } = await evu.skills.view(id);
    if (content !== null) setViewing({ name, text: content });
  };
  const close = () => setViewing(null);

  return (
    <ListPage title={t('skills.title')} subtitle={t('skills.subtitle')}>
      <InstallBox reload={reload} />
      <h2 className="label mt-2">
        {t('skills.installed')} · {skills?.length ?? 0}
      </h2>
      {!skills && <Problem>{error?.message}</Problem>}
      {skills?.length === 0 && <Centered icon={<FileCode className="icon" />} title={t('skills.empty')} />}
      <ul className="grid grid-cols-1 gap-2">
        {skills?.map((skill) => (
          <li key={skill.id} className="card flex items-start gap-3 px-4">
            <FileCode className="icon dim mt-1" />
            <div className="grow grid grid-cols-1 gap-1">
              <div className="row min-h-6">
                <strong className="cut text-13" title={skill.name}>
                  {skill.name}
                </strong>
                {skill.version && <span className="mono faint cut">v{skill.version}</span>}
                <Badge>{t(`skills.source.${skill.source}`)}</Badge>
                {skill.hasScripts && <Badge accent="var(--color-warn)">scripts</Badge>}
              </div>
              {skill.description && <p className="wrap-anywhere">{skill.description}</p>}
              <Tags tags={skill.tags} />
              <Warnings warnings={skill.warnings} />
            </div>
            <RequestButton variant="outline" size="xs" request={() => view(skill)}>
              {t('skills.view')}
            </RequestButton>
            <RemoveButton
              label={t('skills.remove')}
              confirm={t('skills.removeConfirm')}
              remove={() => evu.skills.remove(skill.id).then(reload)}
            />
          </li>
        ))}
      </ul>
      {viewing && (
        <Modal
          label={viewing.name}
          className="max-h-[80vh] max-w-[940px]"
          unasked
          onEscape={close}
          onPressOutside={close}
        >
          <pre className="mono text-12 p-4 whitespace-pre-wrap wrap-anywhere select-text">{viewing.text}</pre>
        </Modal>
      )}
    </ListPage>
  );
}

type Installed = Data<'skill:installLink'>;
/** Installs from the same source again: just these, in the place of the person's own. */
type Replace = (ids: string[]) => Promise<Installed>;

const namesOf = (skills: { name: string }[]) => ({
  number: skills.length,
  names: skills.map(({ name }) => name).join(', '),
});

function InstallBox({ reload }: { reload: () => Promise<void> }) {
  const t = useText();
  const words = useInstallerWords();
  const [link, setLink] = useState('');
  const { busy, outcome, install } = useInstall(ipcMessage);
  const [left, setLeft] = useState<{ skills: Installed['left']; replace: Replace } | null>(null);

  const report = async (result: Installed, replace: Replace): Promise<Outcome> => {
    await reload();
    const { installed, replaced, skipped } = result;
    setLeft(result.left.length > 0 ? { skills: result.left, replace } : null);
    const older = installed.filter(({ id }) => replaced.includes(id));
    const added = installed.filter(({ id }) => !replaced.includes(id));
    const parts = [
      added.length > 0 && t('skills.reportInstalled', namesOf(added)),
      older.length > 0 && t('skills.reportReplaced', namesOf(older)),
      skipped.length > 0 && t('skills.reportSkipped', { number: skipped.length }),
    ];
    const text = parts.filter(Boolean).join(' · ') || t('skills.reportNothing');
    return { ok: installed.length > 0, text, detail: words(skipped.join('\n')) };
  };
  const fromLink = (event: SubmitEvent) => {
    event.preventDefault();
    const source = link.trim();
    if (!source) return;
    void install(async () => {
      setLeft(null);
      const result = await evu.skills.installLink(source);
      setLink('');
      return report(result, (ids) => evu.skills.installLink(source, ids));
    });
  };
  const upload = (from: 'folder' | 'zip') =>
    install(async () => {
      setLeft(null);
      const result = await evu.skills.installUpload({ from });
      return result.canceled ? null : report(result, (ids) => evu.skills.installUpload({ replace: ids }));
    });
  const replaceLeft = ({ skills, replace }: NonNullable<typeof left>) =>
    install(async () => report(await replace(skills.map(({ id }) => id)), replace));

  return (
    <form className="card p-4" onSubmit={fromLink}>
      <Field id="skill-link" label={t('skills.install')} hint={t('skills.installHint')}>
        <div className="row">
          <Link className="icon dim" />
          <input
            id="skill-link"
            className={`${FIELD_CLASS} grow`}
            placeholder={t('skills.linkPlaceholder')}
            aria-describedby={describedBy('skill-link', true)}
            spellCheck={false}
            value={link}
            onChange={(event) => setLink(event.target.value)}
          />
          <Button type="submit" variant="primary" size="md" disabled={busy}>
            {busy ? <span className="spinner" /> : <Download className="icon" />}
            {t('skills.installLink')}
          </Button>
          <MenuButton
            label={t('skills.upload')}
            icon={
              <>
                <Upload className="icon" />
                {t('skills.upload')}
              </>
            }
            className="btn btn-md btn-outline inline-flex h-9 w-auto rounded-6 text-ink"
            menuClassName="w-56"
            disabled={busy}
          >
            <MenuItem onClick={() => upload('folder')}>
              <Folder className="icon" />
              {t('skills.uploadFolder')}
            </MenuItem>
            <MenuItem onClick={() => upload('zip')}>
              <FileArchive className="icon" />
              {t('skills.uploadZip')}
            </MenuItem>
          </MenuButton>
        </div>
      </Field>
      {outcome && <OutcomeLine {...outcome} />}
      {left && (
        <div className="row items-start">
          <p className="warn grow max-h-24 overflow-auto wrap-anywhere">
            {t('skills.reportLeft', namesOf(left.skills))}
          </p>
          <Button variant="danger" size="xs" disabled={busy} onClick={() => replaceLeft(left)}>
            {t('skills.replace')}
          </Button>
        </div>
      )}
    </form>
  );
}
