/** Every shared control in every state, to look at and to try with the keyboard alone: /dev.html?kit */
import { Bot, Check, ChevronDown, CircleAlert, Compass, Dna, Mail, PanelsTopLeft, Plane, Plus, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  Avatar,
  Badge,
  Button,
  Choice,
  describedBy,
  Dialog,
  Field,
  FIELD_CLASS,
  FIELD_COMPACT,
  IconButton,
  Markdown,
  MenuButton,
  MenuItem,
  PageHead,
  Row,
  Section,
  Skeleton,
  StatusDot,
  Switch,
  Tabs,
  useSendOnce,
  useTwoClicks,
} from './index.ts';

const paneStatuses = ['starting', 'idle', 'thinking', 'tool_use', 'waiting_for_input', 'done', 'error'] as const;
const agents = ['claude', 'codex', 'gemini', 'grok', 'cursor', 'shell', 'evu'];
const markdown = `# Heading 1
## Heading 2
### Heading 3
#### Heading 4
Some **strong** text with \`code\`, a [link](https://example.com), https://example.org and ~~no~~ <b>HTML</b>.

- one
- two
  1. three

> A quote of *someone*.

\`\`\`ts
const answer = ask(\`everyone\`); // a long line that has to scroll sideways, as it is wider than the box around it is
\`\`\`

| Route | Method | Notes |
| --- | --- | --- |
| /passkeys | POST | creates one |

---

![not loaded](http://example.com/a.png) ![](https://broken.invalid/a.png)

- [x] done[^1]
- [ ] open

[^1]: A footnote.
`;

export function KitPage() {
  return (
    <div className="page isolate h-screen">
      <div className="page-column page-wide">
        <PageHead title="Kit" subtitle="Every shared control in every state." />
        <Buttons />
        <Fields />
        <Choices />
        <Marks />
        <Floating />
        <States />
        <Section title="Markdown" hint="Dense, and as in a chat.">
          <div className="columns">
            <div className="min-w-0">
              <Markdown text={markdown} />
            </div>
            <div className="min-w-0">
              <Markdown text={markdown} size="chat" />
            </div>
          </div>
        </Section>
      </div>
    </div>
  );
}

const Line = ({ children }: { children: ReactNode }) => <div className="row wrap">{children}</div>;

function Buttons() {
  const { armed, press, disarm } = useTwoClicks(() => {});
  return (
    <Section title="Button" hint="One primary per view. Outline beside it. Ghost for everything quiet.">
      {(['primary', 'outline', 'ghost', 'danger'] as const).map((variant) => (
        <Line key={variant}>
          <Button variant={variant}>Start mission</Button>
          <Button variant={variant}>
            <Plus className="icon icon-12" />
            Add
          </Button>
          <Button variant={variant} disabled>
            <i className="spinner" />
            Busy
          </Button>
          <Button variant={variant} disabled>
            Disabled
          </Button>
          <Button variant={variant} disabledReason="Open a workspace first">
            Blocked
          </Button>
        </Line>
      ))}
      <Line>
        <Button variant="outline" size="xs">
          xs
        </Button>
        <Button variant="outline">sm</Button>
        <Button variant="outline" size="md">
          md
        </Button>
        <Button variant={armed ? 'danger' : 'outline'} onClick={press} onBlur={disarm}>
          {armed ? 'Confirm delete' : 'Delete'}
        </Button>
      </Line>
      <Line>
        <IconButton label="Bots">
          <Bot className="icon" />
        </IconButton>
        <IconButton label="Bots" aria-current="page">
          <Bot className="icon" />
        </IconButton>
        <IconButton label="Evolution">
          <Dna className="icon" />
          <i className="pip" />
        </IconButton>
        <IconButton label="Close" danger>
          <X className="icon" />
        </IconButton>
        <IconButton label="Close" small disabled>
          <X className="icon icon-12" />
        </IconButton>
      </Line>
    </Section>
  );
}

function Fields() {
  const [text, setText] = useState('');
  const { submit, sending } = useSendOnce(text, setText, async () => {
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    return true;
  });
  const error = 'The squad needs a name.';
  return (
    <Section title="Field" hint="Label above, help below, error last.">
      <div className="columns">
        <Field id="a" label="Name" hint="Shown in the list" aside={<span className="count">0/80</span>}>
          <input id="a" className={FIELD_CLASS} placeholder="e.g. Weekend Shipper" aria-describedby="a-hint" />
        </Field>
        <Field id="b" label="Name" error={error}>
          <input id="b" className={FIELD_CLASS} aria-invalid aria-describedby={describedBy('b', undefined, error)} />
        </Field>
        <Field id="c" label="Voice">
          <select id="c" className={FIELD_CLASS}>
            <option>onyx</option>
          </select>
        </Field>
        <Field id="d" label="Disabled">
          <input id="d" className={FIELD_CLASS} disabled value="Product Squad" readOnly />
        </Field>
        <Field id="e" label="Notes">
          <textarea id="e" className={FIELD_CLASS} rows={2} defaultValue="Frames marked “ready” are final." />
        </Field>
        <Field id="f" label="Sends once" hint={sending ? 'On its way…' : 'Enter twice, then type on'}>
          <input
            id="f"
            className={FIELD_COMPACT}
            value={text}
            onChange={(event) => setText(event.target.value)}
            onKeyDown={(event) => {
              if (event.key === 'Enter' && !event.nativeEvent.isComposing) void submit();
            }}
          />
        </Field>
      </div>
    </Section>
  );
}

function Choices() {
  const [on, setOn] = useState(true);
  const [effort, setEffort] = useState<'low' | 'medium' | 'high'>('medium');
  const [tab, setTab] = useState<'terminals' | 'board' | 'skills'>('terminals');
  return (
    <Section title="Switch, choice, tabs" hint="Arrow keys move inside of a group.">
      <Row label="Switch">
        <Line>
          <Switch checked={on} onChange={setOn} label="On or off" />
          <Switch checked={!on} onChange={(value) => setOn(!value)} label="The opposite" />
          <Switch checked onChange={() => {}} label="Disabled" disabled />
        </Line>
      </Row>
      <Row label="Choice">
        <Choice
          label="Effort"
          options={[
            { value: 'low', label: 'low' },
            { value: 'medium', label: 'medium' },
            { value: 'high', label: 'high', disabled: true, title: 'Not with this model' },
          ]}
          value={effort}
          onChange={setEffort}
        />
      </Row>
      <Row label="Chips">
        <div className="chips">
          <button type="button" className="chip" aria-pressed>
            <Check className="icon icon-12" />
            Opus
          </button>
          <button type="button" className="chip" aria-pressed={false}>
            Sonnet
          </button>
          <button type="button" className="chip" disabled>
            Gemini Pro
          </button>
        </div>
      </Row>
      <Tabs
        label="Views"
        options={[
          { value: 'terminals', label: 'Terminals' },
          { value: 'board', label: 'Board' },
          { value: 'skills', label: 'Skills', disabled: true },
        ]}
        value={tab}
        onChange={setTab}
      />
    </Section>
  );
}

function Marks() {
  return (
    <Section title="Badge, dot, avatar">
      <Line>
        {agents.map((agent) => (
          <Badge key={agent} accent={`var(--color-agent-${agent})`}>
            {agent.toUpperCase()}
          </Badge>
        ))}
        <Badge>PLAN</Badge>
      </Line>
      <Line>
        {paneStatuses.map((status) => (
          <span key={status} className="row">
            <StatusDot status={status} />
            {status}
          </span>
        ))}
      </Line>
      <Line>
        <Avatar>
          <Compass className="icon icon-16" />
        </Avatar>
        <Avatar ring>
          <Plane className="icon icon-16" />
        </Avatar>
        <Avatar size={20}>
          <Mail className="icon icon-12" />
        </Avatar>
      </Line>
    </Section>
  );
}

function Floating() {
  const [dialog, setDialog] = useState<'open' | 'busy' | null>(null);
  return (
    <Section title="Dialog, menu, toast" hint="Things that float have a shadow and a strong line.">
      <Line>
        <Button variant="outline" onClick={() => setDialog('open')}>
          Open a dialog
        </Button>
        <MenuButton label="New pane in…" icon={<ChevronDown className="icon" />}>
          <p className="label menu-label">New pane in…</p>
          <MenuItem>Opus</MenuItem>
          <MenuItem checked>Sonnet</MenuItem>
          <div className="menu-line" />
          <MenuItem disabled>Terminal</MenuItem>
          <MenuItem>Settings</MenuItem>
        </MenuButton>
        <span className="tooltip">
          Behind the scenes <kbd>Alt</kbd>
          <kbd>I</kbd>
        </span>
      </Line>
      <div className="toast" role="status">
        <CircleAlert className="icon" />
        <span className="grow">Could not open that address.</span>
        <IconButton label="Close" small>
          <X className="icon icon-12" />
        </IconButton>
      </div>
      {dialog && (
        <Dialog
          title="Delete Atlas?"
          busy={dialog === 'busy'}
          onClose={() => setDialog(null)}
          footer={
            <>
              <Button disabled={dialog === 'busy'} onClick={() => setDialog(null)}>
                Cancel
              </Button>
              <Button
                variant="danger"
                disabled={dialog === 'busy'}
                onClick={() => {
                  setDialog('busy');
                  setTimeout(() => setDialog(null), 2_000);
                }}
              >
                Delete bot
              </Button>
            </>
          }
        >
          <p>Its conversation is deleted too. Bots that were allowed to ask it will keep working without it.</p>
        </Dialog>
      )}
    </Section>
  );
}

function States() {
  return (
    <Section title="Loading, empty, banner">
      <div className="columns">
        <div className="grid gap-2.5" aria-busy>
          <Skeleton className="w-3/5" />
          <Skeleton />
          <Skeleton className="w-4/5" />
        </div>
        <div className="empty">
          <PanelsTopLeft className="icon" />
          <b>No panes open</b>
          <p>Press + PANE to spawn an agent, or pick a squad to let the maestro do it.</p>
        </div>
      </div>
      <div className="banner banner-warn">
        <CircleAlert className="icon" />
        <span className="grow">You're offline. Bots need a connection to think.</span>
        <Button size="xs" variant="outline">
          Retry
        </Button>
      </div>
      <div className="progress" style={{ '--value': '38%' }}>
        <i />
      </div>
    </Section>
  );
}
