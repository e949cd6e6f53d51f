/**
 * Holds the text that explains an export to the person who opens it. It is one template literal
 * with nothing filled in, so "<id>" stands there literally, line breaks and column spacing are
 * part of the text, and a backtick or a dollar sign before a brace would need escaping. The list
 * of files is kept by hand: whoever renames, adds or leaves out something in the export must
 * change it here too. checksums.sha256 is said to cover every other file because it cannot contain
 * its own hash, and the check command has to run in the unpacked folder for relative paths to
 * resolve.
 */
export const ARCHIVE_README = `Orvo data export
====================

This archive is everything Orvo stores about your work on this Mac.

What is here

  manifest.json               what is in this archive, and what is not
  checksums.sha256            the SHA-256 of every other file
  conversations/<id>.json     one task, with every message
  conversations/<id>.md       the same task as a transcript to read
  queued-turns.json           messages still waiting their turn
  routines.json               saved tasks and their schedules
  runs.json                   each run of a saved task
  missions.json               missions and their limits
  mission-segments.json       each stretch of work in a mission
  memory.json                 the facts Orvo remembers
  projects.json               projects
  people.json                 the people and agents in your tasks
  browser-profiles.json       which browser profiles exist, never their contents
  widgets.json                what you submitted in forms inside messages
  automations.json            automations
  automation-runs.json        each run of an automation
  skills.json                 skills; skill-approvals.json has your approvals of them
  shared-conversations.json   conversations shared through an account
  usage.json                  tokens used and their cost, request by request
  settings.json               your settings
  workspace/                  the default workspace, where every task without a
                              folder of its own worked
  artifacts/refs/             the name and task of each attached or generated file
  artifacts/blobs/            the files themselves, named by their SHA-256
  rollouts/                   the agent's full log of each task
  audit/log.jsonl             approvals and decisions, each chained to the one before
  audit/anchors.json          the seals of that chain's segments
  sources.json                the web sources that generated files cite

manifest.json lists every class of data that is included and every one that is
left out. Its "skipped" list names anything the export could not read; an empty
list means that the archive is complete.

What is deliberately not here

Your model provider key, account session, voice key and connector tokens. All
four are sealed to this Mac's Keychain.

Each task's browser session, and saved passwords. They would let anyone who has
this archive sign in as you.

Files in your own folders. They are yours already; Orvo never copied them.

Approvals that are waiting for an answer, and anything used to sign the app.

How to check it

Every file carries its size and SHA-256 in manifest.json, and its SHA-256 in
checksums.sha256. Unpack the archive and run, in its folder:

  sha256sum -c checksums.sha256

There is no import yet. The format is versioned so that one stays possible.
`
