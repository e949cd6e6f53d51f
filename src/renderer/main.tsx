import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { WelcomeScreen } from './screens/welcome-screen.tsx'
import './main.css'

const root = document.getElementById('root')
if (!root) throw new Error('index.html has no #root.')
createRoot(root).render(
  <StrictMode>
    <WelcomeScreen />
  </StrictMode>,
)
