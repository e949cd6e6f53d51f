import { join } from 'node:path'
import { createPrivateFolder, writePrivateFile } from '../private-files.ts'

/**
 * A LibreOffice that finds no note of its last version in the profile takes itself for newly installed, and runs a
 * graphics self-test that takes several times as long as the conversion.
 */
const SETTINGS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
  <item oor:path="/org.openoffice.Setup/Product">
    <prop oor:name="ooSetupLastVersion" oor:op="fuse"><value>999.0</value></prop>
  </item>
</oor:items>
`

/** A profile for one conversion, which so shares no lock with another one, nor with the person's own LibreOffice. */
export async function createProfile(parent: string): Promise<string> {
  const profile = await createPrivateFolder(parent, 'libreoffice-profile')
  const user = await createPrivateFolder(profile, 'user')
  await writePrivateFile(join(user, 'registrymodifications.xcu'), SETTINGS)
  return profile
}
